#include "analysis/octavespec/levels.h"

#include <algorithm>
#include <cmath>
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

void Levels::Collect(std::span<const float> powers) {
  holder_.AddToAverage(powers);
  holder_.HoldExtremes(powers);
}

Result Levels::Make(std::span<const float> powers) const {
  Result result{.powers = {powers.begin(), powers.end()}, .levels = {powers.begin(), powers.end()}, .held = Held()};
  dsp::Multiply(result.levels, plan_.correction);
  result.total_db = Decibels(dsp::Sum(result.levels));
  result.weighted_db = Decibels(dsp::DotProduct(result.levels, power_weights_));
  ToLevels(result.levels);
  return result;
}

void Levels::ToLevels(std::span<float> curve) const {
  plan_.scale.ToLevels(curve, curve);
  if (plan_.floor) dsp::ClampBelow(curve, *plan_.floor);
  dsp::Add(curve, curve_weights_db_);
}

float Levels::Decibels(double power) const {
  const analysis::LevelScale scale{.y_scale = analysis::YScale::kDecibel, .reference = plan_.scale.reference};
  float level[] = {static_cast<float>(power)};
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
