#pragma once

#include <cstdint>

namespace qelora::dataport {

/// The time that names sample boundary `index` of a channel: `index` samples lie between time zero and it.
/// `rate_hz` is the channel's Frequency(). SampleAtTime() gives `index` back exactly, for any index below 2^50.
constexpr double TimeOfSample(std::int64_t index, float rate_hz) {
  return static_cast<double>(index) / rate_hz;
}

/// The sample boundary nearest to a time. A time that is no number, or absurdly far, gives a boundary no channel
/// reaches.
constexpr std::int64_t SampleAtTime(double time_s, float rate_hz) {
  constexpr double kFar = 0x1p56;
  const double index = time_s * rate_hz + 0.5;
  return static_cast<std::int64_t>(index < kFar ? (index > -kFar ? index : -kFar) : kFar);
}

}  // namespace qelora::dataport
