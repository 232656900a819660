#pragma once

#include "analysis/bands/kernels/kernel.h"
#include "dsp/aligned_vector.h"

namespace qelora::analysis {

/// Where a filter's windows lie in a block.
struct Windows {
  int first = 0;
  int hop = 1;
  int count = 1;
};

/// What two signals have in one band, as mean squares over the windows.
struct BandCross {
  float magnitude = 0;  ///< the mean of the windows' moduli, which unrelated signals do not cancel
  float first = 0;
  float second = 0;
  float real = 0;
  float imaginary = 0;  ///< positive when the second signal lags
};

/// A pair of kernels, laid out to be slid over samples quickly.
class BandFilter {
 public:
  explicit BandFilter(const KernelPair& pair);

  /// How many samples are read from the start of each window: the longer kernel, rounded up. They must be finite.
  int Reach() const { return static_cast<int>(in_phase_.size()); }

  /// The mean square of the signal in the band.
  float Power(const float* samples, const Windows& windows) const;
  BandCross Cross(const float* first, const float* second, const Windows& windows) const;

 private:
  dsp::AlignedVector<float> in_phase_;
  dsp::AlignedVector<float> quadrature_;
};

}  // namespace qelora::analysis
