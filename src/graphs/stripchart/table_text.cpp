#include "graphs/stripchart/table_text.h"

#include <QSaveFile>
#include <charconv>

#include "formats/dtu_reader.h"
#include "frame/result_file.h"
#include "graphs/stripchart/known_channels.h"
#include "platform/decimal_text.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "platform/ole_date.h"

namespace qelora::stripchart {
namespace {

constexpr char kTableTitle[] = "Самописец сигналов";
constexpr char kDateCaption[] = "Дата==Время";
constexpr int kHeaderLines = 7;

QString CaptionLine(const QStringList& cells) {
  return frame::ColumnLine(QStringList{kDateCaption} + cells) + '\t';
}

void AppendNumber(QByteArray& text, double value) {
  std::string digits;
  platform::AppendDecimal(digits, value);
  text.append(digits.data(), std::ssize(digits));
}

}  // namespace

TableHeader DescribeTable(const Settings& settings, const frame::ChannelList& channels) {
  TableHeader header{channels[0].rate_hz, settings.interval, settings.time_unit, {}, {}, {}, {}};
  for (int row = 0; row < settings.rows.count; ++row) {
    const frame::ChannelInfo& channel = channels[settings.rows.channels[row]];
    // A played record's channels, and what programs make of them, bear the names of the live ones, whose log must not
    // get them.
    const QString name = channels.IsRecord() ? channel.name + " (запись) " : channel.name;
    const QString quantity = LongLabel(settings.rows.kinds[row], settings.reference_hz);
    const bool is_unnamed = !channels.IsRecord() && IsNamedByPlace(channel);
    header.captions << name + quantity;
    header.keys << (is_unnamed ? QString("%1 %2 ").arg(channel.id).arg(channel.number) : name) + quantity;
    header.units << FiledUnit(settings.rows.kinds[row], channel.unit);
    if (channel.name.isEmpty()) header.unknown << row;
  }
  return header;
}

QByteArray HeaderText(const TableHeader& header, const QDateTime& time) {
  const QStringList lines{
      kTableTitle,
      platform::FormatNumber(u"Частота дискретизации %f Гц", header.rate_hz),
      platform::FormatNumber(u"Интервал между отсчетами %f ", header.interval) + TimeUnitText(header.time_unit),
      frame::DateLine(time),
      frame::TimeLine(time),
      CaptionLine(header.captions),
      CaptionLine(header.units)};
  return platform::EncodeTextFile(lines.join('\n') + '\n', platform::TextEncoding::kUtf8);
}

bool ReadSameColumns(QIODevice& file, const TableHeader& header) {
  constexpr qint64 kLongestLine = 1 << 18;
  const auto names = [&header](const QByteArray& line, const QStringList& expected) {
    const QStringList wanted = CaptionLine(expected).split('\t');
    QStringList found = QString::fromUtf8(line).split('\t');
    if (found.size() != wanted.size()) return false;
    for (const int column : header.unknown) found[column + 1] = wanted[column + 1];
    return found == wanted;
  };
  QByteArray line;
  for (int number = 1; number <= kHeaderLines; ++number) {
    line.clear();
    // In pieces, since the buffer of the longest line would be made for each.
    while (!line.endsWith('\n')) {
      const QByteArray piece = file.readLine(1 << 12);
      if (piece.isEmpty() || line.size() > kLongestLine) return false;
      line += piece;
    }
    line.chop(line.endsWith("\r\n") ? 2 : 1);
    if (number == 1 && !line.endsWith(kTableTitle)) return false;
    if (number == kHeaderLines - 1 && !names(line, header.captions)) return false;
  }
  return names(line, header.units);
}

QByteArray DateCell(double ole_date) {
  const QDateTime time = platform::FromOleDate(ole_date, Qt::UTC);
  return time.isValid() ? time.toString(u"yyyy/MM/dd  HH:mm:ss").toLatin1() : "-001/-1/-1  -1:-1:-1";
}

QByteArray DataLine(QByteArray first_cell, std::span<const float> values) {
  for (const float value : values) AppendNumber(first_cell += '\t', value);
  return first_cell += "\r\n";
}

std::optional<Point> ParseDataLine(std::string_view line, int count) {
  const std::string_view date = line.substr(0, line.find('\t'));
  Point point{formats::ParseTableDate(date), std::vector<float>(count)};
  if (point.date <= 0) return std::nullopt;
  const char* place = line.data() + date.size();
  const char* const end = line.data() + line.size();
  for (float& value : point.values) {
    if (place == end || *place != '\t') return std::nullopt;
    const auto [after, error] = std::from_chars(place + 1, end, value);
    if (error != std::errc()) return std::nullopt;
    place = after;
  }
  return point;
}

bool WriteSnapshot(const QString& path, const TableHeader& header, const History& history, bool has_dates,
                   const QDateTime& time) {
  constexpr qsizetype kBytesPerWrite = 1 << 20;
  // Qt's own buffer would hide that the disk is full.
  QSaveFile file(path);
  if (!file.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) return false;
  QByteArray text = HeaderText(header, time);
  std::vector<float> values(history.RowCount());
  for (int line = 0; line < history.Filled(); ++line) {
    const int position = history.Length() - history.Filled() + line;
    for (int row = 0; row < history.RowCount(); ++row) values[row] = history.Value(row, position);
    QByteArray first_cell = has_dates ? DateCell(history.Date(position)) : QByteArray();
    if (!has_dates) AppendNumber(first_cell, line * header.interval);
    text += DataLine(first_cell, values);
    if (text.size() < kBytesPerWrite) continue;
    if (!platform::WriteAll(file, text)) return false;
    text.clear();
  }
  return platform::WriteAll(file, text) && file.commit();
}

}  // namespace qelora::stripchart
