#include "analysis/crossspec/engine.h"

#include <cmath>

#include "dsp/arithmetic.h"
#include "dsp/power.h"
#include "dsp/statistics.h"

namespace qelora::crossspec {

Engine::Engine(const EnginePlan& plan, double averaging_s)
    : plan_(plan),
      first_transform_(plan.window, plan.block_length, plan.rate_hz),
      second_transform_(plan.window, plan.block_length, plan.rate_hz),
      averager_(plan.averaging, averaging_s, plan.step_s),
      gains_(first_transform_.PowerGains(plan.integration)),
      power_(gains_.size()),
      cross_(gains_.size()),
      average_(gains_.size()) {}

bool Engine::ProcessBlockPair(std::span<const float> first, std::span<const float> second) {
  if (!std::isfinite(dsp::Sum(first) + dsp::Sum(second))) return false;
  const std::span<const std::complex<float>> x = first_transform_.Transform(first);
  const std::span<const std::complex<float>> y = second_transform_.Transform(second);
  const analysis::AveragingStep step = averager_.Next();

  dsp::CrossPower(x, y, cross_);
  dsp::Multiply(std::span(cross_), gains_);
  step.Apply(std::span(average_.s12), cross_);
  AddPower(step, x, average_.s11);
  AddPower(step, y, average_.s22);
  return step.completes;
}

void Engine::AddPower(const analysis::AveragingStep& step, std::span<const std::complex<float>> bins,
                      std::span<float> average) {
  dsp::Power(bins, power_);
  dsp::Multiply(std::span(power_), gains_);
  step.Apply(average, power_);
}

}  // namespace qelora::crossspec
