#pragma once

#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "generators/randshake/noise.h"
#include "generators/randshake/target.h"
#include "generators/randshake/tone.h"

namespace qelora::randshake {

/// The signal for the shaker, second by second, and its correction. Gains are kept as for 100 %, so a change of the
/// level scales the whole drive at once. Levels are shares of the full power.
class RandomDrive {
 public:
  /// What a second was made with.
  struct Setting {
    double start_s = 0;
    double level = 0;
    double tone_time_s = 0;
  };

  /// It begins with 1 mV RMS at `level`. The target outlives it.
  RandomDrive(const Target& target, std::span<const SINUSINFO> tones, double rate_hz, double most_mv, double level);

  /// What the control density is without a drive.
  void SetRest(std::span<const float> control) { rest_.assign(control.begin(), control.end()); }
  /// From now on the tones sound, at first inaudibly.
  void BeginTones();

  /// The second that will play from `start_s` on, clipped to the shaker's voltage.
  std::span<const float> MakeSecond(double start_s, double level);
  /// How much of that second lies at the voltage.
  double ClippedShare() const { return clipped_share_; }
  /// What was playing at a moment of the last few seconds.
  Setting SettingAt(double time_s) const;

  // Corrections, from the control density that a setting gave. That setting's level is above 0.

  /// The target's RMS over the measured one, with the lines under a tone counted as their target.
  double Shortfall(std::span<const float> control, const Setting& heard) const;
  void ScaleNoise(double factor) { noise_mv_ *= factor; }
  void Equalise(std::span<const float> control, const Setting& heard);
  /// The tones' lines of `control`, less the noise that should be there, are the tones.
  void CorrectTones(std::span<const float> control, const Setting& heard);

 private:
  std::vector<LineRange> ToneWindows(const Setting& heard) const;
  /// In mV/g but for a factor that is common to all frequencies, by what the noise takes around that one. Empty outside
  /// its band and beside hum.
  std::optional<double> DrivePerAnswer(double hz) const;

  const Target& target_;
  const std::vector<SINUSINFO> tone_rows_;
  const double rate_hz_;
  const double most_mv_;

  ShapedNoise noise_;
  std::vector<float> shape_;
  double noise_mv_;  ///< RMS.
  /// The lowest yet, but for silence.
  double least_level_ = 1;
  std::vector<float> rest_;
  std::vector<Tone> tones_;
  double tone_time_s_ = 0;

  std::vector<float> second_;
  double clipped_share_ = 0;
  std::deque<Setting> settings_;
};

}  // namespace qelora::randshake
