#include "measurements/vibgauge/watch.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace qelora::vibgauge {
namespace {

/// For each of `kBands`: the seconds after which, at any rate, a vibration of 0.1 g on an offset of 1 g reads less than
/// a tenth too high.
constexpr std::array<PerQuantity<double>, kBands.size()> kSettlingS{{{4, 20, 36}, {0.5, 1, 1}, {1, 3, 6}, {2, 5, 8}}};

}  // namespace

PerQuantity<float> ValuesOf(const VibrationChain::Reading& reading, ValueKind kind) {
  const double factor = kind == ValueKind::kAmplitude ? std::numbers::sqrt2 : 1;
  PerQuantity<float> values;
  std::ranges::transform(kind == ValueKind::kPeak ? reading.peak : reading.rms, values.begin(),
                         [factor](double value) { return static_cast<float>(value * factor); });
  return values;
}

bool IsFitToJudge(const VibrationChain::Reading& reading, Quantity quantity, const Settings& settings) {
  if (reading.has_gap || !std::isfinite(reading.peak[quantity])) return false;
  // Reading starts at the nearest whole averaging time, so a break in the signal may lie half of that after the start.
  const double lead_s = measurements::TenthsIn(settings.averaging) / 10.0 / 2;
  return reading.age_s >= lead_s + kSettlingS[settings.band][quantity];
}

Verdict Judge(const VibrationChain::Reading& reading, Quantity quantity, const Settings& settings) {
  if (!IsFitToJudge(reading, quantity, settings)) return Verdict::kOff;
  const float value = ValuesOf(reading, settings.value_kind)[quantity];
  return value > settings.thresholds[quantity] ? Verdict::kExceeded : Verdict::kBelow;
}

}  // namespace qelora::vibgauge
