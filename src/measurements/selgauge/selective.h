#pragma once

#include <span>
#include <vector>

#include "dsp/quadrature.h"

namespace qelora::selgauge {

struct Tuning {
  double centre_hz = 0;
  /// The reciprocal of the time over which the component is taken.
  double band_hz = 0;
};

struct Reading {
  /// Of the component at the centre frequency.
  double rms = 0;
  /// Of the whole signal.
  double peak = 0;
  Tuning tuning = {};
  int repeats = 0;  ///< For how many more blocks all but the peak have stood.
};

class SelectiveVoltmeter {
 public:
  /// Tunes to the fundamental, over all its whole periods. With one rising crossing of the mean all but the peak stay
  /// as in the previous reading for up to 20 blocks, and without any they are 0.
  Reading MeasureFundamental(std::span<const float> block, double rate_hz, Reading previous);

  /// Over the start of the block, or over all of it when the band is 0 or too narrow for it. The RMS value is 0 when
  /// the centre is 0 or the band is wider than the rate.
  Reading MeasureAt(const Tuning& tuning, std::span<const float> block, double rate_hz);

 private:
  dsp::Component Detect(std::span<const float> window, double cycles_per_sample);

  std::vector<float> centred_;
  dsp::QuadratureDetector detector_;
};

}  // namespace qelora::selgauge
