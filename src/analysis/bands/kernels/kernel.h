#pragma once

#include <vector>

namespace qelora::analysis {

/// Kernels are designed for this rate. Run at another one, a kernel's frequency moves in proportion.
inline constexpr double kKernelRateHz = 25'000;

/// The frequency ratio of a number of base-ten octaves: one is 10^0.3, not 2.
double OctaveRatio(double octaves);

/// The band-pass of one band. For a sine at its frequency, the root sum of squares of the two dot products is the
/// amplitude.
struct KernelPair {
  std::vector<float> in_phase;
  std::vector<float> quadrature;

  bool operator==(const KernelPair&) const = default;
};

/// One and a half times the rate over the width of the band.
int BandKernelLength(double centre_hz, int bands_per_octave);

/// A cosine and a sine under a Hann window, each without its mean.
KernelPair BuildBandKernel(double frequency_hz, int length);

}  // namespace qelora::analysis
