#pragma once

#include <cmath>
#include <cstdint>

// Samples and seconds, for the server and all its clients. `rate_hz` is always the float that clients see as the
// channel's Frequency(), or an output's FrequencyDac(): a module's own double differs by up to 6e-8, and so by a whole
// sample every few minutes.

namespace qelora::server {

/// The time that names sample boundary `index` of a channel: `index` samples lie between time zero and it.
/// SampleAtTime() gives `index` back exactly, for any index below 2^50.
constexpr double TimeOfSample(std::int64_t index, float rate_hz) {
  return static_cast<double>(index) / rate_hz;
}

/// The sample boundary nearest to a time. A time that is no number, or absurdly far, gives a boundary no channel
/// reaches.
inline std::int64_t SampleAtTime(double time_s, float rate_hz) {
  constexpr double kFar = 0x1p56;
  const double index = std::floor(time_s * rate_hz + 0.5);
  return static_cast<std::int64_t>(index < kFar ? (index > -kFar ? index : -kFar) : kFar);
}

}  // namespace qelora::server
