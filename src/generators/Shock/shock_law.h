#pragma once

#include "generators/Shock/profile.h"
#include "generators/common/shocks/engine/approach.h"
#include "generators/common/shocks/engine/series_law.h"

namespace qelora::shock {

/// Whether the profile has all that a test takes.
bool IsComplete(const SHOCKPROFILE& profile);
/// Whether a test can be run by a profile that is within its ranges.
bool CanRun(const SHOCKPROFILE& profile, double rate_hz);

/// A series of classical pulses. Five preliminary ones set the gain, anew after each pause, and each main one corrects
/// it. Without preliminary ones the response is measured anew then.
class ShockLaw : public shaker::SeriesLaw {
 public:
  /// The profile has passed `CanRun`.
  ShockLaw(const shaker::LawContext& context, const shaker::SeriesSetup& setup, const SHOCKPROFILE& profile);

 private:
  bool MayPause() const override { return stage() == shaker::Stage::kMain; }
  void OnResponseKnown(const shaker::InverseResponse& response) override;
  void FindLevelAnew() override;
  int PreliminaryPulsesLeft() const override;
  std::vector<float> NextPulse(int due) override;
  float PulseGain() const override;
  shaker::ReadResult Judge(const PlayedPulse& pulse) override;

  /// The first pulse has at most this gain.
  void BeginPreliminaryStage(float gain);
  void BeginMainStage();
  /// By the preliminary pulses heard so far.
  void SetGain();
  /// What a sensor gave about a shock, without its offset. Both are empty when there is nothing to measure.
  struct SensorRecord {
    shaker::ReadResult read;
    std::vector<float> window = {};  ///< With a margin at either end.
    std::vector<float> motion = {};  ///< Over the time that tells how the table moved.
  };

  /// A preliminary pulse is weak, so hum is taken off its window.
  SensorRecord ReadSensor(shaker::ChannelId sensor, const PlayedPulse& pulse) const;
  /// What the sensor's noise before a pulse looks like, in mm; 0 when it cannot be read.
  float StrokeBefore(const PlayedPulse& pulse) const;
  /// Whether a preliminary pulse does.
  bool TellsLevel(float gain, float peak, float rest_peak);
  void Calibrate(const shaker::ShockRow& shock, float gain);
  void CheckExpectedStroke();
  void Correct(float peak);

  const SHOCKPROFILE profile_;
  const std::vector<float> required_;
  std::vector<float> drive_;
  /// Of the main pulses.
  float gain_ = 1;
  /// By which they have been right since the response was measured.
  float most_gain_ = 1;
  shaker::Approach approach_;
  /// Preliminary pulses in a row.
  int unheard_ = 0;
  /// Of the preliminary pulses: the peak over the gain, and the stroke over the peak.
  std::vector<float> answers_;
  std::vector<float> strokes_;
  /// Before the first one of them.
  std::optional<float> rest_stroke_mm_;
  bool is_stroke_checked_ = false;
};

}  // namespace qelora::shock
