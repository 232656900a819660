#pragma once

#include <complex>
#include <optional>
#include <span>
#include <vector>

#include "dsp/fft.h"

namespace qelora::mainsnotch {

inline constexpr double kNominalHz = 50;

struct Mains {
  double frequency_hz = kNominalHz;
  double amplitude = 0;  ///< the peak of the fundamental
};

/// Follows the mains. At each step it takes the phasor of the signal's newest sixth of a second at the nominal
/// frequency; how fast that turns from step to step tells the true one.
class MainsTracker {
 public:
  /// Blocks have `block_length` samples, and end `step_s` apart.
  MainsTracker(double rate_hz, std::size_t block_length, double step_s);

  /// How many of a block's newest samples `Track` looks at.
  std::size_t SamplesUsed() const { return cosine_.size(); }
  /// Judges by this step and those before it, `steps` in all if there have been so many. Empty while this is the only
  /// one: nothing is known of the frequency then.
  std::optional<Mains> Track(std::span<const float> block, std::size_t steps);
  /// Forgets the earlier steps.
  void Reset() { phasors_.clear(); }

 private:
  double step_s_;
  std::vector<float> cosine_;
  std::vector<float> sine_;
  double window_sum_ = 0;
  std::vector<std::complex<float>> phasors_;  ///< the newest first
  dsp::ComplexFft fft_;
  std::vector<float> power_;
};

}  // namespace qelora::mainsnotch
