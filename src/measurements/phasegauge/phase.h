#pragma once

#include <numbers>
#include <span>

#include "dsp/quadrature.h"

namespace qelora::phasegauge {

/// Positive when the measured signal lags the reference; at most half a turn either way.
struct Phase {
  double radians = 0;

  double Degrees() const { return radians * 180 / std::numbers::pi; }
};

class PhaseMeter {
 public:
  /// The shift between two blocks of the same time and length, at the frequency of the reference. When that has one
  /// rising crossing the previous reading stands, and without any it is 0.
  Phase Measure(std::span<const float> reference, std::span<const float> measured, Phase previous);

 private:
  dsp::QuadratureDetector detector_;
};

}  // namespace qelora::phasegauge
