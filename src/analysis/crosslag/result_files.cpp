#include "analysis/crosslag/result_files.h"

#include <limits>
#include <span>
#include <vector>

#include "frame/result_file.h"
#include "platform/decimal_text.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::crosslag {
namespace {

using platform::FormatNumber;
using platform::FormatNumbers;

QStringList Header(const Description& measured, const QString& title, const QString& channels, const QString& details) {
  constexpr int kDateLine = 4;
  const QString text = frame::HeaderLines({title, channels, platform::ReadField(measured.settings.comment), details});
  QStringList lines = text.chopped(1).split('\n');
  lines[kDateLine].replace(":", ": ");  // This program's files have one more blank there.
  return lines;
}

}  // namespace

QString CorrelationTable(const Description& measured, const Correlation& curves, const HeldCurves& held) {
  const Settings& settings = measured.settings;
  const std::vector<float> mean = held.Mean();
  QString captions = "Частота";  // over the delays too: whoever reads these files knows them by it
  QString units = "мс";
  std::vector<std::span<const float>> columns;
  const auto add = [&](const char* caption, std::span<const float> values) {
    captions += caption;
    units += '\t' + measured.Unit();
    columns.push_back(values);
  };
  add("\tУровень", curves.level);
  if (settings.maximum) add("\tМаксимальный", held.Maximum());
  if (settings.mean) add("\tСредний", mean);
  if (settings.envelope) add("\tОгибающая", curves.envelope);

  const double step_ms = 1000 / measured.RateHz();
  const int zero = measured.Points() / 2;
  const QString range = FormatNumbers(u"Длительность - от %.2fмс до %.2fмс.  Временное разрешение - %gмс.",
                                      {-zero * step_ms, zero * step_ms, step_ms});
  QStringList lines = Header(measured, "Корреляционный Анализ",
                             measured.channels[0].Title() + '\t' + measured.channels[1].Title(), range);
  QString text = (lines << captions << units).join('\n') + '\n';
  for (int point = 0; point < measured.Points(); ++point) {
    text += FormatNumber(u"%f", (point - zero) * step_ms);
    for (const std::span<const float> column : columns)
      text += '\t' + platform::DecimalText(column.empty() ? std::numeric_limits<double>::quiet_NaN() : column[point]);
    text += '\n';
  }
  return text;
}

QStringList CorrelogramComments(const Description& measured) {
  const double rate_hz = measured.RateHz();
  const QString range =
      FormatNumbers(u"Частотный диапазон - от %.2fГц до %.2fГц.", {rate_hz / measured.settings.length, rate_hz / 2});
  const bool distance = measured.settings.distance;
  return Header(measured, kProgram.title, measured.channels[0].Title(), range)
         << (distance ? "Дистанция\tВремя\tУровень" : "Задержка\tВремя\tУровень")
         << (distance ? "м\tс\t" : "мс\tс\t") + measured.Unit();
}

}  // namespace qelora::crosslag
