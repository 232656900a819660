#pragma once

#include <span>

namespace qelora::freqgauge {

/// Both are 0 when there is no result.
struct Reading {
  double frequency_hz = 0;
  double period_ms = 0;
};

/// The mean frequency between a block's first and last rising crossing of its centre line. There is no result when the
/// block holds less than one whole period, or no more than the noise of a channel with these levels.
Reading MeasureFrequency(std::span<const float> block, double rate_hz, float max_level, float min_level);

}  // namespace qelora::freqgauge
