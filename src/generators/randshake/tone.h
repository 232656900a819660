#pragma once

#include <span>

#include "generators/randshake/profile.h"

namespace qelora::randshake {

/// The lines from `first` up to, but without, `end`.
struct LineRange {
  int first = 0;
  int end = 0;

  template <typename Value>
  std::span<Value> Of(std::span<Value> spectrum) const {
    return spectrum.subspan(first, end - first);
  }
};

/// A tone of the drive. Its times are the seconds for which it has sounded.
class Tone {
 public:
  explicit Tone(const SINUSINFO& row) : row_(row) {}

  double FrequencyAt(double time_s) const;
  /// The lines in which it is measured: the more, the faster it sweeps.
  LineRange WindowAt(double time_s, int lines, double spacing_hz) const;

  /// At the frequency that the next second ends with, the shaker takes so many times the drive for one answer.
  /// Measuring alone is far too slow for a resonance.
  void FollowShaker(double change) { amplitude_mv_ *= change; }

  /// Adds the samples from `time_s` on, at this share of the full level. They go on from the last ones' phase, and
  /// glide to the present amplitude.
  void AddTo(std::span<float> millivolts, double rate_hz, double time_s, double level);

  /// One step towards the profile's amplitude, from the mean square that it gave at this level. The amplitude at that
  /// level does not rise above `most_mv`.
  void Correct(double mean_square, double level, double most_mv);

 private:
  SINUSINFO row_;
  /// At 100 %.
  double amplitude_mv_ = kLeastAmplitudeMv;
  double sounding_mv_ = kLeastAmplitudeMv;
  double phase_ = 0;

  static constexpr double kLeastAmplitudeMv = 0.001;
};

}  // namespace qelora::randshake
