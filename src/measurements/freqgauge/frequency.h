#pragma once

#include <limits>
#include <span>

namespace qelora::freqgauge {

/// Both are 0 when there is no oscillation.
struct Reading {
  double frequency_hz = 0;
  double period_ms = 0;
  int repeats = 0;  ///< For how many more blocks it has stood.
};
/// Before anything is known of a signal.
inline constexpr Reading kUnknown{std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::quiet_NaN()};

/// The mean frequency between a block's first and last crossing of its centre line in one direction. With a single one
/// the previous reading stands, for up to 20 blocks and while the block has no room for another. It is 0 without any,
/// or when the block holds no more than the noise of a channel with these levels.
Reading MeasureFrequency(std::span<const float> block, double rate_hz, float max_level, float min_level,
                         Reading previous);

}  // namespace qelora::freqgauge
