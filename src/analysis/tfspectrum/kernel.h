#pragma once

#include <complex>
#include <span>
#include <vector>

#include "dsp/fft.h"

namespace qelora::tfspectrum {

enum class Transform { kWignerVille, kPseudoWignerVille, kReducedInterference };

/// Makes rows of a quadratic time-frequency distribution, as the roots of its magnitudes. A tone at the heterodyne's
/// input reads its RMS value.
class Kernel {
 public:
  /// `length` is a power of two from 2 on.
  Kernel(Transform transform, int length);

  /// `baseband` is the newest `length` samples. The row holds the middle three quarters of the bins, by the rising
  /// frequency of the heterodyne's input.
  void MakeRow(std::span<const std::complex<float>> baseband, std::span<float> row);

 private:
  // Each fills the samples of `fft_` with lag products.
  void MultiplyTwoSlices(std::span<const std::complex<float>> baseband);
  void SmoothLagProducts(std::span<const std::complex<float>> baseband);

  const Transform transform_;
  const int length_;
  dsp::ComplexFft fft_;
  /// Of each column.
  std::vector<float> scales_;

  std::vector<float> taper_;
  std::vector<float> time_window_;
  std::vector<float> lag_window_;
  /// The samples' real and imaginary parts, forward and backward, so that neighbouring lags lie side by side.
  std::vector<float> re_, im_, reversed_re_, reversed_im_;
};

}  // namespace qelora::tfspectrum
