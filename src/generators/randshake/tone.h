#pragma once

#include <deque>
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
  static constexpr double kLeastAmplitudeMv = 0.001;
  /// Further than any spectrum reaches back.
  static constexpr std::size_t kRememberedSeconds = 10;
  /// The noise bandwidth of the Hann window, in lines.
  static constexpr double kHannBandwidth = 1.5;

  explicit Tone(const SINUSINFO& row) : row_(row) {}

  double FrequencyAt(double time_s) const;
  /// 0 for one that stands still.
  double OctavesPerMinute() const;
  /// What it should give in g², at 100 %.
  double WantedSquare() const { return row_.amplitude_g * row_.amplitude_g / 2; }

  struct Band {
    double low_hz = 0;
    double high_hz = 0;
  };
  Band BandBetween(double from_s, double to_s) const;
  /// The density in g²/Hz, at 100 %, that a spectrum by a Hann window shows for a tone in that band at this frequency.
  /// It is infinite under the main lobe, which hides any noise.
  double LeakageAt(double hz, const Band& band, double spacing_hz) const;

  /// Adds the samples of the second from `time_s` on, at this share of the full level. They go on from the last ones'
  /// phase, and glide to this amplitude at 100 %.
  void AddTo(std::span<float> second, double time_s, double level, double to_mv);
  /// Leaves a hundredth of the amplitude.
  void Quieten();
  /// At 100 %, at a moment of the last few seconds.
  double AmplitudeAt(double time_s) const;

  /// What the samples from `time_s` on must be multiplied with for the amplitudes of the tone's cosine and sine: their
  /// least squares under a Hann window, beside any offset.
  void MakeReference(double rate_hz, double time_s, std::span<float> cosine, std::span<float> sine) const;

 private:
  template <typename Function>
  double Turn(std::size_t samples, double rate_hz, double time_s, double phase, Function use) const;

  SINUSINFO row_;
  double phase_ = 0;
  /// At 100 %, at the ends of the last seconds; the newest is at the front.
  std::deque<double> amplitudes_mv_{kLeastAmplitudeMv};
  double sounded_s_ = 0;
};

}  // namespace qelora::randshake
