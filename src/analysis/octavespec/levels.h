#pragma once

#include <optional>
#include <span>
#include <vector>

#include "analysis/common/curve_holder.h"
#include "analysis/common/frequency_curve.h"
#include "analysis/common/level_scale.h"
#include "analysis/octavespec/spectrum.h"
#include "analysis/octavespec/weighting.h"

namespace qelora::octavespec {

/// How band powers become the levels that are shown.
struct LevelPlan {
  std::vector<double> frequencies_hz = {};
  /// One factor for the power of each band.
  std::vector<float> correction = {};
  analysis::LevelScale scale = {};
  /// Whether the levels are the peaks of tones. Those of all bands together stay RMS values.
  bool shows_peaks = false;
  /// Lower levels are raised to it, before the weighting.
  std::optional<float> floor = {};
  Weighting weighting = Weighting::kLinear;
  /// Whether the curves are weighted too, and not only the weighted level. They are then in decibels.
  bool weights_curves = false;

  bool operator==(const LevelPlan&) const = default;
};

/// One completed average: what the window shows, saves and hands to a unit host.
struct Result {
  bool HasSpectrum() const { return !powers.present.empty(); }

  /// What it was made of; none before the first average.
  BandPowers powers = {};
  /// NaN where the signal has had a gap.
  std::vector<float> levels = {};
  /// The band with the highest level; none while that may be one without a level.
  std::optional<std::size_t> highest_band = {};
  analysis::HeldCurves held = {};
  /// Of all bands together, without and with the weighting; NaN while bands are missing that would count.
  float total_db = 0;
  float weighted_db = 0;
};

/// Makes results of averaged powers, and collects the maximum, minimum and average curve of them.
class Levels {
 public:
  Levels() = default;
  /// `collected` are the curves of the same powers before the plan changed.
  explicit Levels(LevelPlan plan, analysis::CurveHolder collected = {});

  /// Drops the collected curves and begins a new interval.
  void RestartHolding(const analysis::HoldPlan& holding);
  /// See `CurveHolder::Replan`.
  void ReplanHolding(const analysis::HoldPlan& holding) { holder_.Replan(holding); }
  analysis::HeldCurves Held() const;
  const analysis::CurveHolder& collected() const { return holder_; }

  /// For every step of signal, before `Collect`.
  void CountStep(double step_s) { holder_.CountBlock(step_s); }
  void Collect(const BandPowers& powers);
  Result Make(const BandPowers& powers) const;

  const LevelPlan& plan() const { return plan_; }

 private:
  /// Of powers that are corrected.
  void ToLevels(std::span<float> curve) const;
  /// Of all bands together, each with its weight.
  float TotalDecibels(const BandPowers& powers, std::span<const float> weights) const;

  LevelPlan plan_;
  std::vector<float> curve_weights_db_;
  /// Of the weighted level.
  std::vector<float> power_weights_;
  analysis::CurveHolder holder_;
};

/// The factors of `LevelPlan::correction`.
std::vector<float> CorrectionOfBands(const analysis::Correction& correction, std::span<const double> frequencies_hz);

/// A norm's level in each band. It is straight between its points on the logarithmic axis; a point within 1 % of a band
/// is that band's.
std::vector<float> NormOfBands(const analysis::FrequencyCurve& norm, std::span<const double> frequencies_hz);

}  // namespace qelora::octavespec
