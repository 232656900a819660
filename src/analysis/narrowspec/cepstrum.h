#pragma once

#include <span>
#include <vector>

#include "analysis/common/level_scale.h"
#include "dsp/fft.h"

namespace qelora::narrowspec {

/// The power spectrum of a spectrum's decibels. An echo or a family of harmonics ripples the spectrum, and so shows as
/// a peak at its delay or period.
class Cepstrum {
 public:
  /// `reference` and `min_level` are the channel's level of 0 dB and its smallest step.
  Cepstrum(int lines, float reference, float min_level);

  /// Half as many points as lines, in decibels. Point i lies at 2i / rate seconds.
  std::vector<float> Compute(std::span<const float> power);

 private:
  dsp::RealFft fft_;
  analysis::LevelScale spectrum_scale_;
  analysis::LevelScale cepstrum_scale_;
};

}  // namespace qelora::narrowspec
