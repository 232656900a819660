#include "frame/value_format.h"

#include <algorithm>
#include <cmath>

#include "platform/numbers.h"

namespace qelora::frame {
namespace {

/// Rounded to a float first: levels are floats, and 0.001f is a thousandth although it lies a little above one.
int Exponent(double level) {
  return level > 0 && std::isfinite(level) ? static_cast<int>(static_cast<float>(std::log10(level))) : 0;
}

QString Conversion(int width, int decimals) {
  return QString::asprintf("%%%d.%df", width, decimals);
}

}  // namespace

QString Digits::Conversion() const {
  return frame::Conversion(Width(), decimals);
}

QString Digits::Format(double value) const {
  return platform::FormatNumber(Conversion(), value);
}

Digits DigitsFor(double largest, double resolution, int most, int spare_decimals) {
  const int exponent = Exponent(largest);
  const Digits digits{exponent < 0 ? 1 : exponent, std::max(spare_decimals - Exponent(resolution), 0)};
  return digits.Width() <= most ? digits : Digits{1, std::min(digits.decimals, most)};
}

QString FormatByMagnitude(double value, const DecimalLadder& ladder) {
  constexpr int kWidth = 7;
  const double size = ladder.by_magnitude ? std::abs(value) : value;
  int decimals = ladder.fewest;
  while (decimals < ladder.most && !(size > ladder.top / std::pow(10, decimals - ladder.fewest))) ++decimals;
  return platform::FormatNumber(Conversion(kWidth, decimals), value);
}

QString SixDigits(double value) {
  if (value == 0) return "0";
  return FormatByMagnitude(value, {.top = 99'999, .fewest = 0, .most = 12, .by_magnitude = true}).trimmed();
}

}  // namespace qelora::frame
