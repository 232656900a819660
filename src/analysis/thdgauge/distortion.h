#pragma once

#include <complex>
#include <span>
#include <vector>

#include "dsp/fft.h"
#include "dsp/window.h"

namespace qelora::thdgauge {

struct Harmonic {
  int number = 0;
  /// That of the highest bin.
  double frequency_hz = 0;
  /// The amplitude over the fundamental's.
  double level = 0;
};

struct Distortion {
  /// The coefficient of a signal without harmonics: -110 dB.
  static constexpr double kFloor = 3.1622776601683795e-6;

  /// The fundamental, and those of the harmonics up to the 32nd that reach the threshold. Empty without a fundamental.
  std::vector<Harmonic> harmonics = {};
  /// The root of the sum of the harmonics' squared levels.
  double coefficient = kFloor;
  /// One period from the fundamental's rising zero: with all harmonics, and with those of the coefficient alone.
  std::vector<float> signal_period = {};
  std::vector<float> distortion_period = {};

  double FundamentalHz() const { return harmonics.empty() ? 0 : harmonics.front().frequency_hz; }
};

/// Finds the strongest tone below a quarter of the rate, and its harmonics. Blocks are independent of each other.
class DistortionMeter {
 public:
  /// Harmonics whose level is below `threshold` do not count.
  DistortionMeter(int length, double rate_hz, double threshold);

  /// Of each period.
  int PeriodPoints() const { return static_cast<int>(period_.Length()); }

  /// `block` has the meter's length.
  Distortion Measure(std::span<const float> block);

 private:
  /// The highest of `width` bins around `centre`, as far as they lie in the spectrum.
  int PeakNear(int centre, int width) const;
  /// That of the tone at this bin, in the middle of the block.
  double PhaseAt(int bin);
  double FrequencyOf(int bin) const { return bin * rate_hz_ / static_cast<double>(spectrum_.Length()); }
  void FindHarmonics(int fundamental, Distortion& result);
  /// One period of the harmonics found, of those from `first` to `last`.
  std::vector<float> Rebuild(std::size_t first, std::size_t last);

  const double rate_hz_;
  const double threshold_;
  const dsp::Window window_;
  dsp::RealFft spectrum_;
  dsp::RealFft period_;
  std::vector<float> power_;
  /// By their number, as bins of `period_`.
  std::vector<std::complex<float>> harmonics_;
};

}  // namespace qelora::thdgauge
