#pragma once

#include "generators/Shock/profile.h"
#include "generators/common/shocks/engine/series_law.h"

namespace qelora::shock {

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
  bool Judge(double start_s, shaker::Stage kind) override;

  void BeginPreliminaryStage();
  void BeginMainStage();
  /// By the preliminary pulses heard so far.
  void SetGain();
  /// What a sensor gave about a shock, without its offset. Both are empty when that is refused.
  struct SensorRecord {
    shaker::ReadResult read;
    std::vector<float> window = {};  ///< With a margin at either end.
    std::vector<float> motion = {};  ///< Over the time that tells how the table moved.
  };

  SensorRecord ReadSensor(shaker::ChannelId sensor, double start_s) const;
  void Calibrate(const shaker::ShockRow& shock);
  void CheckExpectedStroke();
  void Correct(float peak);

  const SHOCKPROFILE profile_;
  const std::vector<float> required_;
  std::vector<float> drive_;
  float gain_ = 1;
  int preliminary_heard_ = 0;
  float preliminary_sum_ = 0;
  float preliminary_strokes_mm_ = 0;
  bool is_stroke_checked_ = false;
};

}  // namespace qelora::shock
