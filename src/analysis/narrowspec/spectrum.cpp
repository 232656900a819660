#include "analysis/narrowspec/spectrum.h"

#include "dsp/arithmetic.h"

namespace qelora::narrowspec {
namespace {

/// Integration leaves 0 Hz without a meaning, so that line is sunk this far below its neighbour's gain.
constexpr float kZeroLineShare = 1e-7f;

/// The representation's power for a mean square of 1.
double PowerOfUnitRms(Representation representation, double noise_bandwidth_hz) {
  if (representation == Representation::kRms) return 1;
  return representation == Representation::kPeak ? 2 : 1 / noise_bandwidth_hz;
}

std::vector<float> LineGains(const SpectrumPlan& plan, const analysis::BlockTransform& transform) {
  const double scale = plan.power_scale * PowerOfUnitRms(plan.representation, transform.NoiseBandwidthHz());
  std::vector<float> gains = transform.PowerGains(plan.integration, scale);
  if (plan.integration != analysis::Integration::kNone) gains[0] = gains[1] * kZeroLineShare;
  if (!plan.correction.empty()) dsp::Multiply(gains, plan.correction);
  return gains;
}

}  // namespace

double StepSeconds(int length, double rate_hz) {
  constexpr double kHeavyRateHz = 1e6;
  constexpr int kHeavyLength = 50'000;
  const double quarter_block_s = length / rate_hz / 4;
  if (quarter_block_s > 1 || (rate_hz >= kHeavyRateHz && length > kHeavyLength)) return 1;
  return quarter_block_s > 0.1 ? 0.1 : 0.01;
}

Spectrum::Spectrum(const SpectrumPlan& plan)
    : transform_(plan.window, plan.length, plan.rate_hz),
      averager_(plan.averaging, plan.averaging_s, plan.step_s),
      block_s_(plan.length / plan.rate_hz),
      gains_(LineGains(plan, transform_)),
      block_power_(plan.Lines()),
      average_(plan.Lines()) {}

void Spectrum::ContinueFrom(std::span<const float> power) {
  average_.assign(power.begin(), power.end());
  averager_.Continue();
}

bool Spectrum::Process(std::span<const float> block) {
  if (!analysis::ScaledPower(transform_.Transform(block), gains_, block_power_)) return false;
  const analysis::AveragingStep step = averager_.Next();
  step.Apply(average_, block_power_);
  return step.completes;
}

}  // namespace qelora::narrowspec
