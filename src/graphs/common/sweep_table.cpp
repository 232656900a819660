#include "graphs/common/sweep_table.h"

#include <array>

namespace qelora::graphs {
namespace {

QString Captions(const QString& first, const Sweep& sweep, QString frame::ChannelInfo::*text) {
  QStringList captions{first};
  for (const Trace& trace : sweep.traces) captions << trace.channel.*text;
  return frame::ColumnLine(captions) + '\n';
}

void AppendNumber(QByteArray& bytes, double value, std::chars_format format) {
  constexpr int kPrecision = 6;
  std::array<char, 64> text;  // The largest float has 39 digits.
  bytes.append(text.data(), std::to_chars(text.begin(), text.end(), value, format, kPrecision).ptr - text.data());
}

}  // namespace

QByteArray SweepTable(const Sweep& sweep, const TableStyle& style, const QString& file_name, const QDateTime& time) {
  frame::ResultHeader header;
  header.title = "Временная реализация сигнала";
  header.time = time;
  style.describe(sweep, file_name, header);
  QByteArray bytes =
      platform::EncodeTextFile(frame::HeaderLines(header) + Captions("Время", sweep, &frame::ChannelInfo::name) +
                                   Captions("с", sweep, &frame::ChannelInfo::unit),
                               style.encoding);
  for (int row = 0; row < sweep.Length(); ++row) {
    AppendNumber(bytes, row / sweep.rate_hz, style.numbers);
    for (const Trace& trace : sweep.traces) AppendNumber(bytes.append('\t'), trace.samples[row], style.numbers);
    bytes.append("\r\n");
  }
  return bytes;
}

}  // namespace qelora::graphs
