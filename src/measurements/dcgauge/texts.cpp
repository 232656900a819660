#include "measurements/dcgauge/texts.h"

#include <QStringList>
#include <algorithm>
#include <cmath>

#include "platform/numbers.h"

namespace qelora::dcgauge {

QString TitleFor(const QString& unit) {
  if (QStringList{"В", "мВ", "мкВ", "V", "mV"}.contains(unit)) return "Вольтметр постоянного тока - ";
  if (QStringList{"А", "мА", "мкА", "A", "mA"}.contains(unit)) return "Амперметр постоянного тока - ";
  // Celsius, in Cyrillic or in Latin.
  if (unit == "град" || unit.contains("С") || unit.contains("C")) return "Температура - ";
  return "Измеритель постоянного значения - ";
}

QString DeviationText(double deviation) {
  constexpr double kSmallestRounded = 1e-6;
  if (!(deviation > kSmallestRounded)) return platform::FormatNumber(u"ско %7.2g", deviation);
  const int exponent = static_cast<int>(std::floor(std::log10(deviation)));
  const bool begins_with_one = deviation < 2 * std::pow(10, exponent);
  const int last_digit = exponent - (begins_with_one ? 1 : 0);
  const double step = std::pow(10, last_digit);
  return QString::asprintf("ско %7.*f", std::max(-last_digit, 0), std::round(deviation / step) * step);
}

}  // namespace qelora::dcgauge
