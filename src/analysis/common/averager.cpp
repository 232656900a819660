#include "analysis/common/averager.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dsp/arithmetic.h"

namespace qelora::analysis {
namespace {

/// What is left of a block's weight after the averaging time.
constexpr double kRemainingWeight = 0.1;
constexpr double kMostBlocks = 1e9;

template <typename Value>
void ApplyStep(const AveragingStep& step, std::span<Value> average, std::span<const Value> block) {
  if (step.old_weight == 0) std::ranges::fill(average, Value{});
  dsp::Accumulate(average, step.old_weight, block, step.new_weight);
}

}  // namespace

void AveragingStep::Apply(std::span<float> average, std::span<const float> block) const {
  ApplyStep(*this, average, block);
}

void AveragingStep::Apply(std::span<std::complex<float>> average, std::span<const std::complex<float>> block) const {
  ApplyStep(*this, average, block);
}

Averager::Averager(Averaging kind, double time_s, double step_s) : kind_(kind), step_s_(step_s) {
  SetTime(time_s);
}

void Averager::SetTime(double time_s) {
  blocks_in_average_ = static_cast<int>(std::lround(std::clamp(time_s / step_s_, 1.0, kMostBlocks)));
  decay_ = std::pow(kRemainingWeight, step_s_ / time_s);
}

void Averager::MoveTo(double end_s, double length_s) {
  // A reader that starts again does so from the last whole second. Further back, the time has been set.
  constexpr double kFurthestRestartS = 1;
  const double since_last_s = end_s - std::exchange(last_end_s_, end_s);
  if (since_last_s < -kFurthestRestartS || since_last_s - length_s > PeriodSeconds()) RestartPeriod();
}

AveragingStep Averager::Next() {
  const bool begins = blocks_taken_ == 0;
  if (kind_ == Averaging::kExponential) {
    blocks_taken_ = 1;
    const auto decay = static_cast<float>(decay_);
    return {.old_weight = begins ? 0 : decay, .new_weight = 1 - decay, .completes = true};
  }
  const auto earlier_divisor = static_cast<float>(divisor_);
  divisor_ = std::max(blocks_in_average_, blocks_taken_ + 1);
  blocks_taken_ = (blocks_taken_ + 1) % divisor_;
  return {.old_weight = begins ? 0 : earlier_divisor / divisor_,
          .new_weight = 1.0f / divisor_,
          .completes = blocks_taken_ == 0};
}

}  // namespace qelora::analysis
