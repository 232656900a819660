#pragma once

#include <complex>
#include <span>
#include <vector>

#include "analysis/common/options.h"
#include "dsp/fft.h"
#include "dsp/window.h"

namespace qelora::analysis {

/// The frequencies of the N/2 bins of a block of N samples, from 0 Hz on.
std::vector<double> LineFrequencies(int length, double rate_hz);

/// The power of each bin, times its gain. False when one is not finite, because a sample was not or was too large to be
/// squared. Such a block must be passed over: it would spoil an exponential average for good.
[[nodiscard]] bool ScaledPower(std::span<const std::complex<float>> bins, std::span<const float> gains,
                               std::span<float> power);

/// From a block of N samples to its N/2 bins below the Nyquist frequency: the mean is removed, the window applied and
/// the block transformed. A two-channel analyser has one for each channel.
class BlockTransform {
 public:
  BlockTransform(dsp::WindowKind window, int length, double rate_hz);

  int Bins() const { return static_cast<int>(fft_.Length() / 2); }
  /// The width of the ideal filter that passes as much noise as a bin does.
  double NoiseBandwidthHz() const { return window_.NoiseBandwidth() * bin_width_hz_; }

  /// The unscaled bins, valid until the next call. The block holds N samples.
  std::span<const std::complex<float>> Transform(std::span<const float> block);

  /// For each bin, the factor that turns a product of two unscaled bins (|X|² or X·conj(Y)) into `scale` times the mean
  /// square of the integrated or differentiated signal. Bin 0, which has no ω, gets the plain factor.
  std::vector<float> PowerGains(Integration integration, double scale = 1) const;

 private:
  dsp::Window window_;
  dsp::RealFft fft_;
  double bin_width_hz_;
};

}  // namespace qelora::analysis
