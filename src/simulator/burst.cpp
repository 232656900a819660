#include "simulator/burst.h"

#include <algorithm>
#include <cmath>

namespace qelora::simulator {
namespace {

/// A moment counted in samples. A time such as 0.1 s has no exact binary form, so a moment that misses a sample by no
/// more than such rounding is taken to lie on it.
long double InSamples(long double time_s, double rate_hz) {
  const long double samples = time_s * rate_hz;
  const long double nearest = std::round(samples);
  return std::abs(samples - nearest) <= 2 * std::numeric_limits<double>::epsilon() * samples ? nearest : samples;
}

std::int64_t FirstSampleFrom(long double moment) {
  return std::isinf(moment) ? Burst::kNever : static_cast<std::int64_t>(std::ceil(moment));
}

Burst NthBurst(const Gate& gate, double rate_hz, std::int64_t number) {
  const long double opening_s = gate.start_s + (number == 0 ? 0 : static_cast<long double>(number) * gate.period_s);
  if (std::isinf(opening_s)) return {.first = Burst::kNever};
  const long double opening = InSamples(opening_s, rate_hz);
  const std::int64_t first = FirstSampleFrom(opening);
  const std::int64_t end = FirstSampleFrom(InSamples(opening_s + std::min(gate.length_s, gate.period_s), rate_hz));
  return {first, end, static_cast<double>(first - opening)};
}

}  // namespace

Burst BurstFrom(const Gate& gate, double rate_hz, std::int64_t sample) {
  const long double periods = (static_cast<long double>(sample) / rate_hz - gate.start_s) / gate.period_s;
  for (auto number = std::max<std::int64_t>(0, static_cast<std::int64_t>(periods));; ++number) {
    if (const Burst burst = NthBurst(gate, rate_hz, number); burst.end > sample) return burst;
  }
}

}  // namespace qelora::simulator
