#include "viewer/recbrowse/data/table_file.h"

#include <QFileInfo>
#include <QSaveFile>
#include <algorithm>
#include <cmath>

#include "platform/files.h"
#include "viewer/recbrowse/data/cell_texts.h"

namespace qelora::recbrowse {
namespace {

/// By the first ten steps.
bool HasUniformStep(std::span<const float> x) {
  constexpr std::size_t kJudgedSteps = 10;
  if (x.size() <= kJudgedSteps) return true;
  const double first_step = x[1] - x[0];
  for (std::size_t i = 0; i < kJudgedSteps; ++i) {
    const double step = double{x[i + 1]} - x[i];
    if (first_step * 0.95 > step || first_step * 1.05 < step) return false;
  }
  return true;
}

/// Of a table over dates or even seconds. The rows of any other count as one a second.
double RowsPerSecond(const ResultData& data) {
  constexpr double kSecondsPerDay = 86400;
  const int steps = data.Length(kXColumn) - 1;
  if (steps < 1) return 1;
  if (!data.HasDates() && (data.x_axis_type != XAxisType::kUniform || data.columns.front().unit != "с")) return 1;
  const double duration_s = (data.X(steps) - data.X(0)) * (data.HasDates() ? kSecondsPerDay : 1);
  return duration_s > 0 && std::isfinite(duration_s) ? steps / duration_s : 1;
}

/// A line such as "12:30" would end the header. A no-break space makes it text, and is trimmed on reading.
void AppendHeaderLine(std::string& text, QString line) {
  const std::string bytes = line.remove('\r').replace('\n', ' ').toStdString();
  text += (formats::IsTableTextLine(bytes) ? "" : "\xC2\xA0") + bytes + "\r\n";
}

std::string TableHeader(const ResultData& data) {
  std::string text = "\xEF\xBB\xBF";
  for (const QString& line : data.info_lines) AppendHeaderLine(text, line);
  for (const auto& [of_dates, field] : {std::pair(data.x_name, &Column::name), {data.x_unit, &Column::unit}}) {
    QStringList cells;
    if (data.HasDates()) cells << of_dates;
    for (const Column& column : data.columns) cells << column.*field;
    AppendHeaderLine(text, cells.replaceInStrings("\t", " ").join('\t'));
  }
  return text;
}

void AppendTableRow(std::string& text, const ResultData& data, int row) {
  if (data.HasDates()) {
    if (data.x_dates.Has(row)) AppendDate(text, data.Moment(row));
    text += '\t';
  }
  for (const Column& column : data.columns) {
    if (column.values.Has(row)) AppendFileNumber(text, column.values[row]);
    text += '\t';
  }
  text.back() = '\r';
  text += '\n';
}

}  // namespace

std::optional<ResultData> ReadResultTable(const QString& path, const Progress& progress) {
  // A row takes at least two bytes.
  std::optional<QByteArray> bytes = platform::ReadWholeFile(path, qint64{2} * kMostRows);
  if (!bytes) return std::nullopt;
  using formats::TableVariant;
  const TableVariant variant = path.endsWith(".dtn", Qt::CaseInsensitive) ? TableVariant::kDtn : TableVariant::kDtu;
  formats::DtuTable table = formats::ParseTable(std::move(*bytes), variant, progress);

  ResultData data;
  if (!table.dates.empty()) {
    data.x_axis_type = XAxisType::kDates;
  } else if (!table.columns.empty() && !HasUniformStep(table.columns.front().values)) {
    data.x_axis_type = XAxisType::kPerPoint;
  }
  int number = data.HasDates() ? kXColumn + 1 : kXColumn;
  for (auto& [name, unit, values] : table.columns) {
    data.columns.push_back({.number = number++, .name = name, .unit = unit, .values = Series(std::move(values))});
  }
  data.x_dates = Series(std::move(table.dates));
  data.date_lead = table.has_marked_dates ? formats::kMarkedDateLead : 0;
  data.x_name = table.date_name;
  data.x_unit = table.date_unit;
  data.info_lines = table.info_lines;
  data.graph = table.graph;
  data.rate_hz = RowsPerSecond(data);
  return data;
}

std::optional<WriteError> WriteResultTable(const QString& path, const ResultData& data, const Progress& progress) {
  constexpr std::size_t kBytesPerWrite = 1 << 20;  // An hour of a signal makes gigabytes of text.
  if (const QFileInfo target(path); target.exists() && !target.isFile()) return WriteError{};
  QSaveFile file(path);
  if (!file.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) return WriteError{file.errorString()};
  const int rows = data.LongestColumn();
  std::string text = TableHeader(data);
  int row = 0;
  do {
    while (row < rows && text.size() < kBytesPerWrite) AppendTableRow(text, data, row++);
    if (!platform::WriteAll(file, text)) return WriteError{file.errorString()};
    text.clear();
    progress(static_cast<int>(100.0 * row / std::max(rows, 1)));
  } while (row < rows);
  if (!file.commit()) return WriteError{file.errorString()};
  return std::nullopt;
}

QString WriteErrorText(const QString& path, const WriteError& error) {
  return ("Не удалось открыть файл " + path + '\n' + error.reason).trimmed();
}

}  // namespace qelora::recbrowse
