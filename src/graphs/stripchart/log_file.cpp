#include "graphs/stripchart/log_file.h"

#include <fcntl.h>

#include <QFile>
#include <algorithm>
#include <deque>

#include "platform/file_lock.h"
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

/// Where the last `most` lines from the file's position on begin, and then where the file ends.
std::deque<qint64> FindLastLines(QFile& file, int most) {
  constexpr qint64 kPiece = 1 << 20;
  std::deque<qint64> starts{file.pos()};
  const auto end_line = [&](qint64 end) {
    starts.push_back(end);
    if (std::ssize(starts) > most + 1) starts.pop_front();
  };
  qint64 offset = file.pos();
  for (QByteArray piece; !(piece = file.read(kPiece)).isEmpty(); offset += piece.size()) {
    for (qsizetype at = 0; (at = piece.indexOf('\n', at) + 1) > 0;) end_line(offset + at);
  }
  if (starts.back() < offset) end_line(offset);
  return starts;
}

/// The file stands behind its header. Unreadable lines are left out.
EarlierLines ReadEarlierLines(QFile& file, int columns, int most) {
  constexpr qint64 kLongestRestoredPart = 2048;
  const auto read_line = [&](qint64 start, qint64 length) {
    file.seek(start);
    const QByteArray text = file.read(std::min(length, kLongestRestoredPart));
    return ParseDataLine(std::string_view(text.data(), text.size()), std::min(columns, kRestoredRows));
  };
  const qint64 data = file.pos();
  const std::deque<qint64> starts = FindLastLines(file, most);
  EarlierLines lines;
  for (std::size_t line = 0; line + 1 < starts.size(); ++line) {
    if (std::optional<Point> point = read_line(starts[line], starts[line + 1] - starts[line])) {
      lines.newest.push_back(std::move(*point));
    }
  }
  if (lines.newest.empty()) return lines;
  lines.first_date = read_line(data, kLongestRestoredPart).value_or(lines.newest.front()).date;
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
  Outcome outcome{.path = Take(header, time.date())};
  if (!taken_.file) return outcome;

  QByteArray text = DataLine(DateCell(point.date), point.values);
  if (QFile file(outcome.path); !file.open(QIODevice::ReadOnly)) {
    return outcome;
  } else if (file.size() == 0) {
    text.prepend(HeaderText(header, time));
  } else {
    if (EndsInMidLine(file)) text.prepend("\r\n");
    file.seek(0);
    if (lines_to_read > 0 && ReadSameColumns(file, taken_.header)) {
      outcome.earlier = ReadEarlierLines(file, static_cast<int>(point.values.size()), lines_to_read);
    }
  }
  outcome.is_written = AppendWhole(outcome.path, text);
  return outcome;
}

QString LogFile::PathOn(QDate day, const QString& base) const {
  QString date;
  if (name_.mode == FileMode::kDaily) date = day.toString(kDayFormat);
  if (name_.mode == FileMode::kWeekly) date = name_.week;
  return folder_ + base + date + ".dtu";
}

QString LogFile::Take(const TableHeader& header, QDate day) {
  const QString first_path = PathOn(day, name_.base);
  const bool stays = taken_.first_path == first_path && taken_.header.HasSameColumns(header);
  if (taken_.file && stays && platform::HasName(taken_.file.Get(), taken_.path)) return taken_.path;

  taken_ = {};
  QString path = first_path;
  for (QString base = name_.base; base.size() < kNameField; path = PathOn(day, base = NextBase(base))) {
    QFile found(path);
    if (found.open(QIODevice::ReadOnly) && found.size() > 0 && !ReadSameColumns(found, header)) continue;
    platform::FileDescriptor file(::open(QFile::encodeName(path), O_RDWR | O_CREAT | O_CLOEXEC, 0666));
    if (!file) return path;
    // A folder of another computer may know no locks.
    if (platform::IsByteLocked(file.Get(), platform::kWholeFile)) continue;
    platform::LockByte(file.Get(), platform::kWholeFile, platform::LockKind::kExclusive, platform::LockWait::kTry);
    taken_ = {first_path, header, path, std::move(file)};
    break;
  }
  return path;
}

}  // namespace qelora::stripchart
