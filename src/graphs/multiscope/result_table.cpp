#include "graphs/multiscope/result_table.h"

#include <QStringList>
#include <algorithm>
#include <charconv>
#include <cmath>

#include "platform/numbers.h"

namespace qelora::multiscope {
namespace {

constexpr int kNamesLine = 6;
constexpr int kMostRows = 200'001;

/// Removes the text's first line. One without its end may have been cut, and is not taken.
std::optional<QStringView> TakeLine(QStringView& text) {
  const qsizetype end = text.indexOf(u'\n');
  if (end < 0) return std::nullopt;
  return std::exchange(text, text.sliced(end + 1)).first(end);
}

QStringList TakeFields(QStringView& text) {
  return TakeLine(text).value_or(QStringView()).toString().split('\t');
}

/// The numbers that a row begins with. A sweep's gaps and infinities are written too, so they are numbers here.
std::vector<double> TakeRow(QStringView& text) {
  const QByteArray line = TakeLine(text).value_or(QStringView()).toLatin1();
  std::vector<double> row;
  for (const char* next = line.begin();;) {
    next = std::find_if(next, line.end(), [](char c) { return c != ' ' && c != '\t' && c != '+'; });
    double number = 0;
    const auto [end, error] = std::from_chars(next, line.end(), number);
    if (error != std::errc()) return row;
    row.push_back(number);
    next = end;
  }
}

}  // namespace

const graphs::TableStyle kTableStyle{
    .file_prefix = "multiscope_",
    .encoding = platform::TextEncoding::kUtf8,
    .numbers = std::chars_format::general,
    .describe = [](const graphs::Sweep& sweep, const QString&, frame::ResultHeader& header) {
      header.channel = sweep.traces.front().channel.name;
      header.details = platform::FormatNumber(u"Частотный диапазон - от 0Гц до %fГц", sweep.rate_hz / 2);
    }};

std::optional<graphs::Sweep> ParseTable(QByteArrayView bytes, int most_traces) {
  const QString whole = platform::DecodeTextFile(bytes);
  QStringView text = whole;
  for (int line = 0; line < kNamesLine; ++line) TakeLine(text);
  const QStringList names = TakeFields(text);
  const QStringList units = TakeFields(text);

  graphs::Sweep sweep;
  for (int column = 1; column < units.size() && column <= most_traces; ++column) {
    sweep.traces.push_back({.channel = {.name = names.value(column), .unit = units[column]}});
  }
  double first_s = 0;
  while (!sweep.traces.empty() && sweep.Length() < kMostRows) {
    const std::vector<double> row = TakeRow(text);
    if (std::ssize(row) != units.size() || !std::isfinite(row.front())) break;
    if (sweep.Length() == 0) first_s = row.front();
    sweep.end_s = row.front();
    for (std::size_t i = 0; i < sweep.traces.size(); ++i) sweep.traces[i].samples.push_back(row[i + 1]);
  }
  // The times have six digits, so two neighbours give a poor step.
  sweep.rate_hz = (sweep.Length() - 1) / (sweep.end_s - first_s);
  if (sweep.Length() < 2 || !std::isnormal(sweep.rate_hz) || sweep.rate_hz < 0) return std::nullopt;
  sweep.end_s = sweep.Length() / sweep.rate_hz;
  return sweep;
}

}  // namespace qelora::multiscope
