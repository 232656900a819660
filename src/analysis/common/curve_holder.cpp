#include "analysis/common/curve_holder.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "dsp/arithmetic.h"

namespace qelora::analysis {

CurveHolder::CurveHolder(const HoldPlan& plan, std::size_t points, const LevelScale& scale)
    : points_(points), scale_(scale) {
  Replan(plan);
}

void CurveHolder::Replan(const HoldPlan& plan) {
  const HoldPlan earlier = std::exchange(plan_, plan);
  if (plan.maximum != earlier.maximum) maximum_.assign(plan.maximum ? points_ : 0, kNoMaximum);
  if (plan.minimum != earlier.minimum) minimum_.assign(plan.minimum ? points_ : 0, kNoMinimum);
  if (plan.average != earlier.average) {
    power_sum_.assign(plan.average ? points_ : 0, 0);
    summed_ = 0;
  }

  const bool adds = plan.maximum > earlier.maximum || plan.minimum > earlier.minimum || plan.average > earlier.average;
  if (adds && !collecting_) {
    interval_over_ = false;
    elapsed_s_ = 0;
  }
  collecting_ = plan.Any() && (collecting_ || adds);
}

void CurveHolder::CountBlock(double step_s) {
  if (!collecting_) return;
  elapsed_s_ += step_s;
  interval_over_ = elapsed_s_ + step_s / 2 >= plan_.interval_s;
  if (interval_over_) elapsed_s_ = plan_.interval_s;
}

void CurveHolder::AddToAverage(std::span<const float> power) {
  if (!collecting_) return;
  std::ranges::transform(power_sum_, power, power_sum_.begin(), std::plus());
  ++summed_;
}

void CurveHolder::HoldExtremes(std::span<const float> levels) {
  if (!collecting_) return;
  dsp::HoldMaximum(maximum_, levels);
  std::ranges::transform(minimum_, levels, minimum_.begin(), std::ranges::min);
  collecting_ = !interval_over_;
}

HeldCurves CurveHolder::Curves() const {
  std::vector<float> average(power_sum_.size());
  if (summed_ > 0) {
    std::ranges::transform(power_sum_, average.begin(), [&](double sum) { return static_cast<float>(sum / summed_); });
    scale_.ToLevels(average, average);
  }
  return {.maximum = maximum_, .minimum = minimum_, .average = std::move(average), .elapsed_s = elapsed_s_};
}

}  // namespace qelora::analysis
