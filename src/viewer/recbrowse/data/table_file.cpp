#include "viewer/recbrowse/data/table_file.h"

#include <QFileInfo>
#include <QSaveFile>
#include <algorithm>
#include <cmath>
#include <limits>
#include <ranges>
#include <span>
#include <string_view>

#include "platform/files.h"
#include "platform/ole_date.h"
#include "viewer/recbrowse/data/cell_texts.h"

namespace qelora::recbrowse {
namespace {

formats::TableVariant KindOfTable(const QString& path) {
  using formats::TableVariant;
  return path.endsWith(".dtn", Qt::CaseInsensitive) ? TableVariant::kDtn : TableVariant::kDtu;
}

/// By the first ten steps.
bool HasUniformStep(const Series<float>& x) {
  constexpr int kJudgedSteps = 10;
  if (x.Size() <= kJudgedSteps) return true;
  const double first_step = x[1] - x[0];
  for (int i = 0; i < kJudgedSteps; ++i) {
    const double step = x[i + 1] - x[i];
    if (first_step * 0.95 > step || first_step * 1.05 < step) return false;
  }
  return true;
}

/// The shortest text of the nearest float is another number.
bool IsMoreThanAFloat(double value) {
  const auto nearest = static_cast<float>(value);
  return nearest != value && std::isfinite(value) && ShortestDecimal(nearest) != value;
}

Series<float> SeriesOfX(std::vector<float> values, std::vector<double> exact) {
  // The last are the longest as a rule.
  const bool is_more = std::ranges::any_of(exact | std::views::reverse, IsMoreThanAFloat);
  return is_more ? Series(std::move(values), std::move(exact)) : Series(std::move(values));
}

/// A line such as "12:30" from the place `rows_after` on would end the header, and one with a # would be keys. A
/// no-break space keeps it a text, and is trimmed on reading.
void AppendHeaderLine(std::string& text, QString line, std::size_t rows_after) {
  const std::string bytes = line.remove('\r').replace('\n', ' ').toStdString();
  const bool is_text = formats::IsTableTextLine(bytes) || (text.size() < rows_after && bytes.find('#') == bytes.npos);
  text += (is_text ? "" : "\xC2\xA0") + bytes + "\r\n";
}

/// A line of captions as it stood in the file, but for what was edited: with the blanks around them, and with as many
/// empty ones at the end.
QStringList AsWritten(QStringList captions, const QStringList& written) {
  while (captions.size() > written.size() && captions.last().isEmpty()) captions.removeLast();
  while (captions.size() < written.size()) captions << QString();
  for (qsizetype cell = 0; cell < written.size(); ++cell) {
    if (captions[cell] == written[cell].trimmed()) captions[cell] = written[cell];
  }
  return captions;
}

/// The lines of names and of units, or of names alone.
QStringList CaptionLines(const ResultData& data) {
  QStringList names;
  QStringList units;
  if (data.HasDates()) {
    names << data.x_name;
    units << data.x_unit;
  }
  for (const Column& column : data.columns) {
    names << column.name;
    units << column.unit;
  }
  names = AsWritten(names, data.name_cells);
  units = AsWritten(units, data.unit_cells);
  // Units with a tab below names without one would be read as names.
  while (units.size() > 1 && names.size() < 2) names << QString();
  const bool has_names_alone = units.isEmpty() && data.unit_cells.isEmpty() && !data.name_cells.isEmpty();
  QStringList lines{names.replaceInStrings("\t", " ").join('\t')};
  if (!has_names_alone) lines << units.replaceInStrings("\t", " ").join('\t');
  return lines;
}

/// The last two lines of a header are read as captions, but one line alone is not, nor is text without any rows.
bool NeedsCaptions(const ResultData& data, const QStringList& captions) {
  const QStringList& lines = data.info_lines;
  if (data.columns.empty() && !data.HasDates()) {
    return lines.size() >= 2 && lines.last(2).join("").trimmed().isEmpty();
  }
  return lines.size() >= 2 || !captions.join("").trimmed().isEmpty();
}

void AppendKeys(std::string& text, const ResultData& data) {
  QStringList lines = data.graph.common_keys;
  // Charts end each of these lines with a blank, reports none.
  const QString end = !lines.isEmpty() && lines[0].endsWith(' ') ? " " : "";
  const auto has_curve = [](const Column& column) { return column.number == kXColumn || column.look; };
  // Then a chart's own indexes, which leave out the curves that it did not show, are read as the columns' places.
  const bool one_for_each = data.graph.curves.empty() && std::ranges::all_of(data.columns, has_curve);
  for (int curve = 0; const Column& column : data.columns) {
    if (column.number == kXColumn) continue;
    if (one_for_each) curve = std::max(curve, column.look->index);
    if (column.look) lines << formats::CurveKeys({curve, column.look->color, column.look->line_width}) + end;
    ++curve;
  }
  for (const auto& [place, curve] : data.graph.curves) lines << formats::CurveKeys(curve) + end;
  for (const QString& line : lines) text += line.toStdString() + "\r\n";
}

std::string TableHeader(const ResultData& data, std::size_t rows_after) {
  std::string text;
  const qsizetype above_keys = std::min(data.graph.lines_above_keys, data.info_lines.size());
  for (const QString& line : data.info_lines.first(above_keys)) AppendHeaderLine(text, line, rows_after);
  AppendKeys(text, data);
  for (const QString& line : data.info_lines.sliced(above_keys)) AppendHeaderLine(text, line, rows_after);
  const QStringList captions = CaptionLines(data);
  if (!NeedsCaptions(data, captions)) return text;
  for (const QString& line : captions) AppendHeaderLine(text, line, rows_after);
  return text;
}

std::string TableHeader(const ResultData& data) {
  constexpr std::size_t kNoRows = -1;
  return "\xEF\xBB\xBF" + TableHeader(data, formats::PlaceOfTableDate(TableHeader(data, kNoRows)));
}

/// How the rows of a table begin. All begin alike, so that each tells its moment as exactly as the others.
enum class DateStyle { kSeconds, kMilliseconds, kTimeOfDay };

DateStyle StyleOfDates(const ResultData& data, bool takes_marks) {
  constexpr double kMillisecondsPerDay = 86'400'000;
  bool only_times = data.x_dates.Size() > 0;
  bool has_milliseconds = false;
  for (int row = 0; row < data.x_dates.Size() && (only_times || !has_milliseconds); ++row) {
    const double moment = data.Moment(row);
    only_times &= moment >= 0 && moment < 1;
    has_milliseconds |= std::fmod(std::round(moment * kMillisecondsPerDay), 1000) != 0;
  }
  if (only_times) return DateStyle::kTimeOfDay;
  return takes_marks && has_milliseconds ? DateStyle::kMilliseconds : DateStyle::kSeconds;
}

void AppendFileDate(std::string& text, double moment, DateStyle style) {
  if (style == DateStyle::kTimeOfDay) {
    const QTime time = platform::FromOleDate(moment, Qt::UTC).time();
    text += time.toString(time.msec() == 0 ? u"HH:mm:ss" : u"HH:mm:ss.zzz").toStdString();
    return;
  }
  AppendDate(text, moment);
  if (style == DateStyle::kMilliseconds) {
    text += '#' + std::to_string(platform::FromOleDate(moment, Qt::UTC).time().msec());
  }
}

void AppendCell(std::string& text, const Series<float>& values, int row, bool missing_is_nan) {
  const double value = values.Has(row) ? values[row] : std::numeric_limits<double>::quiet_NaN();
  if (std::isnan(value) && missing_is_nan) {
    text += "nan";
  } else if (values.AsRamp() || std::isnan(value)) {
    AppendFileNumber(text, value);
  } else if (values.IsExact(row)) {
    AppendExactNumber(text, value);
  } else {
    AppendExactNumber(text, static_cast<float>(value));
  }
}

/// Whether the text is read as the moment that the row has. Where dates have milliseconds, all are written anew.
bool IsTextOfDate(std::string_view cell, const ResultData& data, DateStyle style, int row) {
  return style != DateStyle::kMilliseconds && data.date_lead == 0 && formats::IsTableDate(cell) &&
         formats::ParseTableDate(cell) == data.x_dates[row];
}

/// Whether the text is read as the value that the row has.
bool IsTextOf(std::string_view cell, const Series<float>& values, int row) {
  const std::optional<double> number = formats::ParseWholeCell(cell);
  if (!number || values.AsRamp()) return false;
  const double read = values.IsExact(row) ? *number : static_cast<float>(*number);
  return read == values[row] || (std::isnan(read) && std::isnan(values[row]));
}

/// `written` are the cells that the row had in the file.
void AppendTableRow(std::string& text, const ResultData& data, DateStyle dates, int row,
                    std::span<const std::string_view> written) {
  if (data.HasDates()) {
    if (data.x_dates.Has(row) && !written.empty() && IsTextOfDate(written[0], data, dates, row)) {
      text += written[0];
    } else if (data.x_dates.Has(row)) {
      AppendFileDate(text, data.Moment(row), dates);
    }
    text += '\t';
  }
  for (const Column& column : data.columns) {
    const bool was_written = column.file_cell >= 0 && column.file_cell < std::ssize(written);
    const std::string_view old = was_written ? written[column.file_cell] : std::string_view();
    // The first row would be read as a heading if it began with nothing.
    const bool is_first = row == 0 && !data.HasDates() && &column == &data.columns.front();
    if (column.values.Has(row) && IsTextOf(old, column.values, row)) {
      text += old;
    } else if (column.values.Has(row) || is_first) {
      const auto begin = std::ssize(text);
      AppendCell(text, column.values, row, data.has_nan_texts);
      if (old.find(',') != old.npos) std::replace(text.begin() + begin, text.end(), '.', ',');
    }
    text += '\t';
  }
  // Some programs end each row with a tab.
  const auto is_blank = [](std::string_view cell) { return cell.find_first_not_of(' ') == cell.npos; };
  const std::size_t cells = data.columns.size() + (data.HasDates() ? 1 : 0);
  for (std::size_t more = written.size(); more > cells && is_blank(written[more - 1]); --more) text += '\t';
  text.back() = '\r';
  text += '\n';
}

}  // namespace

std::optional<ResultData> ReadResultTable(const QString& path, const Progress& progress) {
  // A row takes at least two bytes.
  constexpr qint64 kMostBytes = qint64{2} * kMostRows;
  QFile file(path);
  const bool is_open = QFileInfo(path).isFile() && file.open(QIODevice::ReadOnly | QIODevice::Unbuffered);
  const qint64 size = file.size();
  if (!is_open || size > kMostBytes) return std::nullopt;
  formats::DtuTable table = formats::ReadTable(file, KindOfTable(path), progress);
  // Another program may cut the file to write it anew.
  if (file.error() != QFile::NoError || file.pos() < size) return std::nullopt;

  ResultData data;
  if (!table.dates.empty()) {
    data.x_axis_type = XAxisType::kDates;
  }
  int number = data.HasDates() ? kXColumn + 1 : kXColumn;
  for (auto& [name, unit, values] : table.columns) {
    Column column{.number = number++, .name = name, .unit = unit, .values = Series(std::move(values))};
    if (const auto look = table.graph.curves.extract(column.number - 1)) column.look = look.mapped();
    data.columns.push_back(std::move(column));
  }
  if (Column* x = data.FindColumn(kXColumn)) {
    x->values = SeriesOfX(std::move(x->values.Edit()), std::move(table.exact_x));
    if (!HasUniformStep(x->values)) data.x_axis_type = XAxisType::kPerPoint;
  }
  data.x_dates = Series(std::move(table.dates));
  data.date_lead = table.has_marked_dates ? formats::kMarkedDateLead : 0;
  data.x_name = table.date_name;
  data.x_unit = table.date_unit;
  data.info_lines = table.info_lines;
  data.graph = table.graph;
  data.is_whole = table.is_whole;
  data.has_nan_texts = table.has_nan_texts;
  data.name_cells = std::move(table.name_cells);
  data.unit_cells = std::move(table.unit_cells);
  data.NoteFileCells();
  return data;
}

std::optional<WriteError> WriteResultTable(const QString& path, const ResultData& data, const QString& source,
                                           const Progress& progress) {
  constexpr std::size_t kBytesPerWrite = 1 << 20;  // An hour of a signal makes gigabytes of text.
  if (const QFileInfo target(path); target.exists() && !target.isFile()) return WriteError{};
  QSaveFile file(path);
  if (!file.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) return WriteError{file.errorString()};
  const int rows = data.LongestColumn();
  const DateStyle dates = StyleOfDates(data, KindOfTable(path) == formats::TableVariant::kDtu);
  QFile old(source);
  std::optional<formats::TableRowTexts> old_rows;
  if (KindOf(source) == FileKind::kTable && QFileInfo(source).isFile() &&
      old.open(QIODevice::ReadOnly | QIODevice::Unbuffered)) {
    old_rows.emplace(old, KindOfTable(source));
  }
  std::string text = TableHeader(data);
  int row = 0;
  do {
    while (row < rows && text.size() < kBytesPerWrite) {
      const auto written = old_rows ? old_rows->Next() : std::span<const std::string_view>();
      AppendTableRow(text, data, dates, row++, written);
    }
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
