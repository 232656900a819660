#include "graphs/stripchart/log_file.h"

#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <deque>

#include "graphs/stripchart/row_meter.h"
#include "platform/numbers.h"
#include "platform/ole_date.h"

namespace qelora::stripchart {
namespace {

constexpr QStringView kDayFormat = u"yyyy-MM-dd";

/// "plot", "plot1", "plot12", "plot1213": the name followed by its own number plus one.
QString NextBase(const QString& base) {
  constexpr int kKeptLetters = 3;
  constexpr std::int64_t kLargest = 999'999'999;
  std::int64_t number = 0;
  for (qsizetype from = kKeptLetters; number == 0 && from < base.size(); ++from) {
    number = platform::LeadingInteger(base.mid(from)).value_or(0);
  }
  return base + QString::number(std::clamp(number, -kLargest, kLargest) + 1);
}

/// Where the last `most` lines from the file's position on begin, and then where the file ends. Counts all lines.
std::deque<qint64> FindLastLines(QFile& file, int most, std::int64_t& count) {
  constexpr qint64 kPiece = 1 << 20;
  std::deque<qint64> starts{file.pos()};
  const auto end_line = [&](qint64 end) {
    starts.push_back(end);
    if (++count > most) starts.pop_front();
  };
  qint64 offset = file.pos();
  for (QByteArray piece; !(piece = file.read(kPiece)).isEmpty(); offset += piece.size()) {
    for (qsizetype at = 0; (at = piece.indexOf('\n', at) + 1) > 0;) end_line(offset + at);
  }
  if (starts.back() < offset) end_line(offset);
  return starts;
}

/// The file stands behind its header. A line without a date gets that of the line after it, which is `next_date` for
/// the last.
EarlierLines ReadEarlierLines(QFile& file, int columns, int most, double next_date) {
  constexpr qint64 kLongestRestoredPart = 2048;
  const int count = std::min(columns, kRestoredRows);
  EarlierLines lines;
  const std::deque<qint64> starts = FindLastLines(file, most, lines.count);
  for (std::size_t line = 0; line + 1 < starts.size(); ++line) {
    file.seek(starts[line]);
    const QByteArray text = file.read(std::min(starts[line + 1] - starts[line], kLongestRestoredPart));
    std::optional<Point> point = ParseDataLine(std::string_view(text.data(), text.size()), count);
    lines.newest.push_back(point ? std::move(*point) : Point{0, std::vector(count, kGap)});
  }
  for (auto point = lines.newest.rbegin(); point != lines.newest.rend(); ++point) {
    next_date = point->date = point->date > 0 ? point->date : next_date;
  }
  return lines;
}

bool EndsInMidLine(QFile& file) {
  return file.seek(file.size() - 1) && file.read(1) != "\n";
}

/// All of the text or none.
bool AppendWhole(const QString& path, const QByteArray& text) {
  QFile file(path);
  if (!file.open(QIODevice::Append | QIODevice::Unbuffered)) return false;
  const qint64 size_before = file.size();
  if (file.write(text) == text.size()) return true;
  file.resize(size_before);
  return false;
}

}  // namespace

LogFile::Outcome LogFile::Append(const TableHeader& header, const Point& point, int lines_to_read) {
  const QDateTime time = platform::FromOleDate(point.date, Qt::UTC);
  if (name_.mode == FileMode::kWeekly && time.date().dayOfWeek() == Qt::Sunday) {
    name_.week = time.date().toString(kDayFormat);
  }
  Outcome outcome{.path = PathOn(time.date())};
  const QByteArray line = DataLine(DateCell(point.date), point.values);

  if (const QFileInfo found(outcome.path); found.exists() && (!found.isFile() || found.size() > 0)) {
    QFile file(outcome.path);
    if (!found.isFile() || !file.open(QIODevice::ReadOnly)) return outcome;
    if (ReadSameColumns(file, header)) {
      const int columns = static_cast<int>(point.values.size());
      if (lines_to_read > 0) outcome.earlier = ReadEarlierLines(file, columns, lines_to_read, point.date);
      outcome.is_written = AppendWhole(outcome.path, EndsInMidLine(file) ? "\r\n" + line : line);
      return outcome;
    }
    while (QFileInfo::exists(outcome.path)) {
      const QString base = NextBase(name_.base);
      if (base.size() >= kNameField) return outcome;
      name_.base = base;
      outcome.path = PathOn(time.date());
    }
  }
  outcome.is_written = AppendWhole(outcome.path, HeaderText(header, time) + line);
  return outcome;
}

QString LogFile::PathOn(QDate day) const {
  QString date;
  if (name_.mode == FileMode::kDaily) date = day.toString(kDayFormat);
  if (name_.mode == FileMode::kWeekly) date = name_.week;
  return folder_ + name_.base + date + ".dtu";
}

}  // namespace qelora::stripchart
