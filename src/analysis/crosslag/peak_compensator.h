#pragma once

#include <complex>
#include <span>
#include <vector>

#include "dsp/fft.h"

namespace qelora::crosslag {

/// Takes out of one signal what another one predicts of it, through a transfer function that is smoothed over
/// frequency. The smoothing keeps the path of no delay between the two and loses the others, whose echoes remain.
class PeakCompensator {
 public:
  explicit PeakCompensator(std::size_t length);

  /// Both have the length given above.
  void Subtract(std::span<const float> source, std::span<float> target);

 private:
  dsp::RealFft source_;
  dsp::RealFft target_;
  std::vector<float> power_;
  std::vector<std::complex<float>> cross_;
};

}  // namespace qelora::crosslag
