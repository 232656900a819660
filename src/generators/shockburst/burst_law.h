#pragma once

#include <optional>

#include "generators/common/shocks/engine/approach.h"
#include "generators/common/shocks/engine/series_law.h"
#include "generators/shockburst/burst.h"

namespace qelora::shockburst {

/// The band of the noise that measures the response.
inline constexpr double kNoiseLowHz = 3;
inline constexpr double kNoiseHighHz = 10'000;

/// Whether a profile that is within its ranges and those of the shaker gives bursts that can be played and measured.
bool CanRun(const BURSTPROFILE& profile, double rate_hz);

/// A series of random bursts. Ten seconds of preliminary ones set the level, which is not corrected until a
/// pause: it begins with them again.
class BurstLaw : public shaker::SeriesLaw {
 public:
  /// The profile has passed `CanRun`, without what the shaker cannot follow.
  BurstLaw(const shaker::LawContext& context, const shaker::SeriesSetup& setup, const BURSTPROFILE& profile);

 private:
  bool MayPause() const override { return stage() != shaker::Stage::kResponse; }
  void OnResponseKnown(const shaker::InverseResponse& response) override;
  void FindLevelAnew() override;
  int PreliminaryPulsesLeft() const override { return approach_.HasArrived() ? preliminary_left_ : 1; }
  std::vector<float> NextPulse(int due) override;
  float PulseGain() const override { return stage() == shaker::Stage::kMain ? gain_ : approach_.Gain(); }
  shaker::ReadResult Judge(const PlayedPulse& pulse) override;

  /// The first burst has at most this gain.
  void BeginPreliminaryStage(float gain);
  /// By the preliminary bursts heard so far.
  void SetGain();
  void Calibrate(float gain, float peak, float rest_peak);

  const BURSTPROFILE profile_;
  std::optional<BurstSynthesiser> synthesiser_;
  /// What is left of the last block.
  std::vector<std::vector<float>> bursts_;
  /// Of the main ones.
  float gain_ = 1;
  /// By which they have been right since the response was measured.
  float most_gain_ = 1;
  shaker::Approach approach_;
  int preliminary_left_ = 0;
  /// The peaks of the preliminary ones over their gain.
  std::vector<float> answers_;
  /// Main ones, since the last pause.
  int bursts_in_run_ = 0;
};

}  // namespace qelora::shockburst
