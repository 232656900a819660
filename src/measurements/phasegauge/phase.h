#pragma once

#include <limits>
#include <numbers>
#include <span>

#include "dsp/quadrature.h"
#include "frame/block_reader.h"

namespace qelora::phasegauge {

/// One channel's part of a block.
struct Signal {
  std::span<const float> samples;
  frame::ChannelLevels levels;
};

/// Positive when the measured signal lags the reference; at most half a turn either way.
struct Phase {
  double radians = std::numeric_limits<double>::quiet_NaN();
  int repeats = 0;  ///< For how many more blocks it has stood.

  double Degrees() const { return radians * 180 / std::numbers::pi; }
};

class PhaseMeter {
 public:
  /// The shift between two blocks of the same time and length, at the frequency of the reference. When that has one
  /// rising crossing the previous reading stands for up to 20 blocks. Without any, and when either channel holds no
  /// more than noise, it is NaN.
  Phase Measure(const Signal& reference, const Signal& measured, Phase previous);

 private:
  dsp::QuadratureDetector detector_;
};

}  // namespace qelora::phasegauge
