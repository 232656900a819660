#include "analysis/common/readout_texts.h"

#include "frame/value_format.h"
#include "platform/numbers.h"

namespace qelora::analysis {

QString PeakFrequencyText(double frequency_hz) {
  QString number = platform::FormatNumber(u"%f", frequency_hz);
  while (number.endsWith('0')) number.chop(1);
  if (number.endsWith('.')) number.chop(1);
  return number + " Гц";
}

QString PeakLevelText(double level, bool decibels, const QString& unit) {
  return decibels ? platform::FormatNumber(u"%f дБ", level) : frame::SixDigits(level) + ' ' + unit;
}

QString LinearLevelFormat(const QString& unit) {
  return frame::kAnySize + (' ' + unit);
}

QString LevelReadout(const QString& decibel_format, bool decibels, const QString& unit) {
  if (decibels) return decibel_format + unit;
  return decibel_format.left(decibel_format.lastIndexOf('%')) + LinearLevelFormat(unit);
}

QString ElapsedText(double elapsed_s) {
  return platform::FormatNumber(u"Ин=%5.1f с", elapsed_s);
}

QString HertzText(double frequency_hz) {
  constexpr double kJustBelowTenth = 0.0999;
  const int most = frequency_hz > 0 ? 6 : 2;
  return frame::FormatByMagnitude(frequency_hz, {.top = kJustBelowTenth, .fewest = 2, .most = most}).trimmed();
}

QString LineRangeText(double step_hz, double rate_hz, double noise_bandwidth_hz) {
  return QString("Частотный диапазон - от %1Гц до %2Гц.  Частотное разрешение - %1Гц.  Полоса анализа - %3")
      .arg(HertzText(step_hz), HertzText(rate_hz / 2), HertzText(noise_bandwidth_hz));
}

}  // namespace qelora::analysis
