#include "analysis/octavespec/spectrum.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "analysis/common/level_scale.h"
#include "dsp/arithmetic.h"

namespace qelora::octavespec {
namespace {

/// A band without any signal reads -40 dB, and not minus infinity.
float SilentPower(float reference) {
  const float amplitude = (reference > 0 ? reference : analysis::kFallbackReference) / 100;
  return amplitude * amplitude;
}

}  // namespace

Spectrum::Spectrum(const SpectrumPlan& plan, double averaging_s, analysis::BandBank bank)
    : plan_(plan),
      bank_(std::move(bank)),
      averager_(plan.averaging, averaging_s, analysis::kBandStepSeconds),
      silence_(SilentPower(plan.unit.reference)),
      factors_(analysis::PowerFactors(bank_.Frequencies(), Derivatives(plan.integration))),
      step_(bank_.Count()),
      average_(bank_.Count()),
      powers_{.present = {}, .latest = std::vector<float>(bank_.Count())} {
  dsp::Scale(factors_, static_cast<float>(plan.unit.power_scale));
}

bool Spectrum::Add(const analysis::DecadeBlocks& blocks) {
  bank_.Measure(blocks, step_);
  std::ranges::replace(step_, 0.0f, silence_);
  dsp::Multiply(step_, factors_);
  const analysis::AveragingStep averaging = averager_.Next();
  average_.Add(averaging, step_);
  if (!averaging.completes) return false;
  powers_.present = average_.Values();
  std::ranges::transform(powers_.present, powers_.latest, powers_.latest.begin(),
                         [](float present, float latest) { return std::isnan(present) ? latest : present; });
  return true;
}

}  // namespace qelora::octavespec
