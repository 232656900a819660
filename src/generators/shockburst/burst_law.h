#pragma once

#include <optional>

#include "generators/common/shocks/engine/series_law.h"
#include "generators/shockburst/burst.h"

namespace qelora::shockburst {

/// The band of the noise that measures the response.
inline constexpr double kNoiseLowHz = 3;
inline constexpr double kNoiseHighHz = 10'000;

/// Whether a profile that is within its ranges gives bursts that can be played and measured.
bool CanRun(const BURSTPROFILE& profile, double rate_hz);

/// A series of random bursts. Ten seconds of preliminary ones set the level, which is not corrected until a
/// pause: it begins with them again.
class BurstLaw : public shaker::SeriesLaw {
 public:
  /// The profile has passed `CanRun`.
  BurstLaw(const shaker::LawContext& context, const shaker::SeriesSetup& setup, const BURSTPROFILE& profile);

 private:
  bool MayPause() const override { return stage() != shaker::Stage::kResponse; }
  void OnResponseKnown(const shaker::InverseResponse& response) override;
  void FindLevelAnew() override { BeginPreliminaryStage(); }
  int PreliminaryPulsesLeft() const override { return preliminary_left_; }
  std::vector<float> NextPulse(int due) override;
  bool Judge(double start_s, shaker::Stage kind) override;

  void BeginPreliminaryStage();
  /// By the preliminary bursts heard so far.
  void SetGain();
  void Calibrate(float peak, float rest_peak);

  const BURSTPROFILE profile_;
  std::optional<BurstSynthesiser> synthesiser_;
  /// What is left of the last block.
  std::vector<std::vector<float>> bursts_;
  float gain_ = 1;
  int preliminary_left_ = 0;
  std::vector<float> preliminary_peaks_;
  /// Main ones, since the last pause.
  int bursts_in_run_ = 0;
};

}  // namespace qelora::shockburst
