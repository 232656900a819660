#include "analysis/crossspec/engine.h"

#include "dsp/arithmetic.h"
#include "dsp/power.h"

namespace qelora::crossspec {

Engine::Engine(const EnginePlan& plan, double averaging_s)
    : plan_(plan),
      first_transform_(plan.window, plan.block_length, plan.rate_hz),
      second_transform_(plan.window, plan.block_length, plan.rate_hz),
      averager_(plan.averaging, averaging_s, plan.step_s),
      gains_(first_transform_.PowerGains(plan.integration)),
      first_power_(gains_.size()),
      second_power_(gains_.size()),
      cross_(gains_.size()),
      average_(gains_.size()) {}

bool Engine::ProcessBlockPair(std::span<const float> first, std::span<const float> second) {
  const std::span<const std::complex<float>> x = first_transform_.Transform(first);
  const std::span<const std::complex<float>> y = second_transform_.Transform(second);
  if (!analysis::ScaledPower(x, gains_, first_power_) || !analysis::ScaledPower(y, gains_, second_power_)) return false;
  const analysis::AveragingStep step = averager_.Next();

  dsp::CrossPower(x, y, cross_);
  dsp::Multiply(std::span(cross_), gains_);
  step.Apply(std::span(average_.s12), cross_);
  step.Apply(average_.s11, first_power_);
  step.Apply(average_.s22, second_power_);
  return step.completes;
}

}  // namespace qelora::crossspec
