#include "graphs/stripchart/history.h"

#include <algorithm>

#include "graphs/stripchart/row_meter.h"

namespace qelora::stripchart {
namespace {

template <typename T>
void Unroll(const std::vector<T>& ring, int oldest, std::vector<T>& in_order) {
  in_order.resize(ring.size());
  std::ranges::rotate_copy(ring, ring.begin() + oldest, in_order.begin());
}

}  // namespace

bool History::Shape(int rows, int length, double now, double step_days) {
  if (length != Length()) {
    *this = {};
    dates_.resize(length);
    for (int position = 0; position < length; ++position) dates_[position] = now - (length - 1 - position) * step_days;
  }
  const bool grows = rows > RowCount();
  rows_.resize(rows, std::vector(length, kGap));
  return grows;
}

void History::Clear() {
  for (std::vector<float>& row : rows_) std::ranges::fill(row, 0.0f);
  filled_ = 0;
}

void History::Append(const Point& point) {
  for (int row = 0; row < RowCount(); ++row) rows_[row][oldest_] = point.values[row];
  dates_[oldest_] = point.date;
  oldest_ = PlaceOf(1);
  filled_ = std::min(filled_ + 1, Length());
}

void History::PutInFront(std::span<const Point> points, std::int64_t kept) {
  std::int64_t position = Length() - kept - 1;
  for (auto point = points.rbegin(); point != points.rend() && position >= 0; ++point, --position) {
    const int place = PlaceOf(static_cast<int>(position));
    dates_[place] = point->date;
    for (std::size_t row = 0; row < std::min(rows_.size(), point->values.size()); ++row) {
      rows_[row][place] = point->values[row];
    }
  }
}

void History::CopyRow(int row, std::vector<float>& values) const {
  Unroll(rows_[row], oldest_, values);
}

void History::CopyDates(std::vector<double>& dates) const {
  Unroll(dates_, oldest_, dates);
}

}  // namespace qelora::stripchart
