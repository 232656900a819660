#include "viewer/recbrowse/data/result_data.h"

#include <algorithm>
#include <utility>

namespace qelora::recbrowse {

const Column* ResultData::FindColumn(int number) const {
  const auto found = std::ranges::lower_bound(columns, number, {}, &Column::number);
  return found != columns.end() && found->number == number ? &*found : nullptr;
}

Column* ResultData::FindColumn(int number) {
  return const_cast<Column*>(std::as_const(*this).FindColumn(number));
}

Column& ResultData::ObtainColumn(int number) {
  if (Column* column = FindColumn(number)) return *column;
  return *columns.insert(std::ranges::lower_bound(columns, number, {}, &Column::number), {.number = number});
}

bool ResultData::RemoveColumn(int number) {
  return std::erase_if(columns, [number](const Column& column) { return column.number == number; }) > 0;
}

void ResultData::NoteFileCells() {
  int cell = HasDates() ? 1 : 0;
  for (Column& column : columns) column.file_cell = cell++;
}

int ResultData::ColumnLimit() const {
  return columns.empty() ? 0 : columns.back().number + 1;
}

int ResultData::Length(int number) const {
  if (IsDateColumn(number)) return x_dates.Size();
  const Column* column = FindColumn(number);
  return column ? column->values.Size() : 0;
}

int ResultData::LongestColumn() const {
  int longest = x_dates.Size();
  for (const Column& column : columns) longest = std::max(longest, column.values.Size());
  return longest;
}

double ResultData::X(int row) const {
  return HasDates() ? x_dates[row] : columns.front().values[row];
}

QString ColumnHeading(int number) {
  return number == kXColumn ? QString("X") : QString("Y%1").arg(number);
}

}  // namespace qelora::recbrowse
