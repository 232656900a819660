#pragma once

#include <vector>

#include "frame/block_reader.h"
#include "measurements/common/averaging.h"

namespace qelora::measurements {

/// How a meter cuts its signal into blocks.
struct BlockRule {
  double step_s;
  /// The length of a block in steps. Above 1 the blocks overlap.
  int steps;
  int most_samples;
};

/// A block is one step long, but three with fast averaging.
BlockRule BlocksFor(Averaging averaging, int most_samples);

/// Reads the channels at `rate_hz`, which is the first one's, from the last whole second on, and passes over blocks
/// with gaps. When a step holds no whole sample, a block is one second long.
frame::ReadPlan PlanReading(std::vector<int> channels, double rate_hz, const BlockRule& rule);

}  // namespace qelora::measurements
