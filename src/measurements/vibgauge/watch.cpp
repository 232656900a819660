#include "measurements/vibgauge/watch.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qelora::vibgauge {

PerQuantity<float> ValuesOf(const Levels& levels, ValueKind kind) {
  const double factor = kind == ValueKind::kAmplitude ? std::numbers::sqrt2 : 1;
  PerQuantity<float> values;
  std::ranges::transform(kind == ValueKind::kPeak ? levels.peak : levels.rms, values.begin(),
                         [factor](double value) { return static_cast<float>(value * factor); });
  return values;
}

Verdict Judge(const VibrationChain::Reading& reading, Quantity quantity, const Settings& settings) {
  const auto value_in = [&](const Levels& levels) { return ValuesOf(levels, settings.value_kind)[quantity]; };
  const bool is_known = std::isfinite(value_in(reading));
  const float value = is_known ? value_in(reading) : value_in(reading.upper_part);
  if (std::isfinite(value) && value > settings.thresholds[quantity]) return Verdict::kExceeded;
  return is_known ? Verdict::kBelow : Verdict::kResting;
}

}  // namespace qelora::vibgauge
