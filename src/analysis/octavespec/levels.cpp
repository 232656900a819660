#include "analysis/octavespec/levels.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"

namespace qelora::octavespec {
namespace {

/// In norm and correction files the lowest band stands for 0 Hz.
std::vector<double> FileFrequencies(std::span<const double> frequencies_hz) {
  std::vector<double> in_file_hz(frequencies_hz.begin(), frequencies_hz.end());
  in_file_hz.front() = 0;
  return in_file_hz;
}

}  // namespace

Levels::Levels(LevelPlan plan, analysis::CurveHolder collected)
    : plan_(std::move(plan)),
      curve_weights_db_(
          WeightingDecibels(plan_.weights_curves ? plan_.weighting : Weighting::kLinear, plan_.frequencies_hz)),
      power_weights_(WeightingDecibels(OfWeightedLevel(plan_.weighting), plan_.frequencies_hz)),
      holder_(std::move(collected)) {
  for (float& weight : power_weights_) weight = std::pow(10.0f, weight / 10);
}

void Levels::RestartHolding(const analysis::HoldPlan& holding) {
  holder_ = analysis::CurveHolder(holding, plan_.frequencies_hz.size());
}

analysis::HeldCurves Levels::Held() const {
  const auto scale = [this](std::span<float> curve) {
    dsp::Multiply(curve, plan_.correction);
    ToLevels(curve);
  };
  return holder_.Curves(scale, scale);
}

void Levels::Collect(const BandPowers& powers) {
  holder_.AddToAverage(powers.present);
  holder_.HoldExtremes(powers.present);
}

Result Levels::Make(const BandPowers& powers) const {
  Result result{.powers = powers, .levels = powers.latest, .held = Held()};
  dsp::Multiply(result.levels, plan_.correction);
  ToLevels(result.levels);
  const std::size_t highest_band = dsp::Maximum(result.levels).index;
  for (std::size_t band = 0; band < result.levels.size(); ++band) {
    if (std::isnan(powers.present[band])) result.levels[band] = powers.present[band];
  }
  if (!std::isnan(result.levels[highest_band])) result.highest_band = highest_band;
  result.total_db = TotalDecibels(powers, std::vector(power_weights_.size(), 1.0f));
  result.weighted_db = TotalDecibels(powers, power_weights_);
  return result;
}

void Levels::ToLevels(std::span<float> curve) const {
  if (plan_.shows_peaks) dsp::Scale(curve, 2);
  plan_.scale.ToLevels(curve, curve);
  if (plan_.floor) dsp::ClampBelow(curve, *plan_.floor);
  dsp::Add(curve, curve_weights_db_);
}

float Levels::TotalDecibels(const BandPowers& powers, std::span<const float> weights) const {
  constexpr double kNegligibleShare = 0.01;
  double total = 0;
  double missing = 0;
  for (std::size_t band = 0; band < weights.size(); ++band) {
    const double power = double{powers.latest[band]} * plan_.correction[band] * weights[band];
    total += power;
    if (std::isnan(powers.present[band])) missing += power;
  }
  if (missing > kNegligibleShare * total) return std::numeric_limits<float>::quiet_NaN();
  const analysis::LevelScale scale{.y_scale = analysis::YScale::kDecibel, .reference = plan_.scale.reference};
  float level[] = {static_cast<float>(total - missing)};
  scale.ToLevels(level, level);
  return level[0];
}

std::vector<float> CorrectionOfBands(const analysis::Correction& correction, std::span<const double> frequencies_hz) {
  return correction.PowerFactors(FileFrequencies(frequencies_hz), analysis::Correction::Straight::kDecibels);
}

std::vector<float> NormOfBands(const analysis::FrequencyCurve& norm, std::span<const double> frequencies_hz) {
  constexpr double kTolerance = 0.01;
  std::vector<double> places_hz = FileFrequencies(frequencies_hz);
  for (double& place_hz : places_hz) {
    const auto own = std::ranges::find_if(norm, [&](const analysis::CurvePoint& point) {
      return std::abs(point.frequency_hz - place_hz) < kTolerance * place_hz;
    });
    if (own != norm.end()) place_hz = own->frequency_hz;
  }
  return analysis::SampleCurve(norm, places_hz, analysis::FrequencyAxis::kLogarithmic);
}

}  // namespace qelora::octavespec
