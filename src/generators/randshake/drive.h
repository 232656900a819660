#pragma once

#include <cmath>
#include <deque>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "dsp/statistics.h"
#include "generators/randshake/noise.h"
#include "generators/randshake/target.h"
#include "generators/randshake/tone.h"
#include "generators/randshake/tone_answer.h"

namespace qelora::randshake {

/// The signal for the shaker, second by second, and its correction. Gains are kept as for 100 %, so a change of the
/// level scales the whole drive at once. Levels are shares of the full power.
class RandomDrive {
 public:
  /// What a control spectrum was taken of: the level in the middle, the noise, and for how long the tones had sounded.
  struct Heard {
    double level = 0;
    std::vector<float> noise = {};  ///< By `NoiseNow`.
    double tones_from_s = 0;
    double tones_to_s = 0;

    /// The noise's RMS at 100 %.
    double NoiseMv() const { return std::sqrt(dsp::Sum(noise)); }
  };

  /// The mean square, in g², of the tone that the control channels gave, by `Tone::MakeReference`. The reference begins
  /// at that sample of the last measured second.
  using ToneMeter =
      std::function<double(std::size_t first, std::span<const float> cosine, std::span<const float> sine)>;

  /// It begins anew. The target outlives it.
  RandomDrive(const Target& target, std::span<const SINUSINFO> tones, double rate_hz, double most_mv, double level);

  /// What the control density is without a drive.
  void SetRest(std::span<const float> control) { rest_.assign(control.begin(), control.end()); }
  /// With 1 mV RMS at `level` and no tones. What the equaliser had learnt by the last `TrustShape` stays.
  void BeginAnew(double level);
  void TrustShape() { trusted_shape_ = shape_; }
  /// From now on the tones sound, at first softly, and go on where they stood.
  void BeginTones() { have_tones_begun_ = true; }

  /// The second that will play from `start_s` on, clipped to the shaker's voltage.
  std::span<const float> MakeSecond(double start_s, double level);
  /// How much of that second lies at the voltage.
  double ClippedShare() const { return clipped_share_; }

  // What was playing in the last few seconds.

  double LevelAt(double time_s) const { return SecondAt(time_s).level; }
  Heard HeardBetween(double from_s, double to_s) const;

  // Corrections, from the control density of what was heard, whose level is above 0.

  /// That density as it would be if the noise had been as it is now: what was heard is some seconds old.
  std::vector<float> AsDrivenNow(std::span<const float> control, const Heard& heard) const;
  /// The target's RMS over the measured one, with the lines under a tone counted as their target.
  double Shortfall(std::span<const float> control, const Heard& heard) const;
  void ScaleNoise(double factor) { noise_mv_ *= factor; }
  void Equalise(std::span<const float> control, const Heard& heard);
  /// In one step, by the first answer. No tones sound yet.
  void EqualiseAtOnce(std::span<const float> control, const Heard& heard);

  /// Learns from the last measured second, which ended at `end_s`, how the shaker answers the tones.
  void FollowTones(const ToneMeter& meter, double end_s);

 private:
  struct Second {
    double start_s = 0;
    double level = 0;
    double tone_time_s = 0;
    std::vector<float> noise = {};
  };
  struct FollowedTone {
    Tone tone;
    ToneAnswer answer = {};
    /// For how long the tone had sounded when its answer was last measured.
    double measured_s = 0;
    bool has_arrived = false;
  };

  /// With the time of the tones moved on to that moment, and without the noise.
  Second SecondAt(double time_s) const;
  /// The mean square on each line, at 100 %.
  std::vector<float> NoiseNow() const;

  // drive_tones.cpp
  /// The lines of the band on which that spectrum tells nothing of the noise.
  std::vector<LineRange> LinesUnderTones(const Heard& heard) const;
  /// For a band that is hidden whole, by how the shaker answers the tones in it.
  double ShortfallByTones() const;
  /// What the tone should have at the end of the next second.
  double NextAmplitude(FollowedTone& followed, double level) const;
  ToneAnswer::Observation Measure(const Tone& tone, const ToneMeter& meter, double from_s, const Second& heard) const;
  /// How the answer to a tone moves between two of its times.
  ToneAnswer::Motion MotionBetween(const Tone& tone, double from_s, double to_s) const;
  /// In mV/g but for a factor that is common to all frequencies, by what the noise takes around that one. Empty where
  /// it does not tell.
  std::optional<double> DrivePerAnswer(double hz) const;

  const Target& target_;
  const double rate_hz_;
  const double most_mv_;

  ShapedNoise noise_;
  std::vector<float> shape_;
  std::vector<float> trusted_shape_;
  double noise_mv_ = 0;  ///< RMS.
  /// The lowest yet, but for silence.
  double least_level_ = 1;
  std::vector<float> rest_;
  std::vector<FollowedTone> tones_;
  bool have_tones_begun_ = false;
  double tone_time_s_ = 0;

  std::vector<float> second_;
  double clipped_share_ = 0;
  std::deque<Second> seconds_;
};

}  // namespace qelora::randshake
