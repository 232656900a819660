#include "analysis/common/curve_holder.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "dsp/arithmetic.h"

namespace qelora::analysis {
namespace {

constexpr float kBeyondAll = std::numeric_limits<float>::infinity();
constexpr float kUnknown = std::numeric_limits<float>::quiet_NaN();

}  // namespace

void CurveHolder::Replan(const HoldPlan& plan) {
  const HoldPlan earlier = std::exchange(plan_, plan);
  if (!plan.maximum) maximum_.clear();
  if (!plan.minimum) minimum_.clear();
  if (!plan.average) {
    sum_.clear();
    summed_.clear();
  }

  const bool adds = plan.maximum > earlier.maximum || plan.minimum > earlier.minimum || plan.average > earlier.average;
  if (!plan.Any() || (adds && !collecting_)) {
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
  if (!collecting_ || !plan_.average) return;
  sum_.resize(points_);
  summed_.resize(points_);
  for (std::size_t i = 0; i < points_; ++i) {
    const bool is_known = !std::isnan(power[i]);
    sum_[i] += is_known ? power[i] : 0;
    summed_[i] += is_known;
  }
}

void CurveHolder::HoldExtremes(std::span<const float> power) {
  if (!collecting_) return;
  if (plan_.maximum) maximum_.resize(points_, -kBeyondAll);
  if (plan_.minimum) minimum_.resize(points_, kBeyondAll);
  dsp::HoldMaximum(maximum_, power);
  std::ranges::transform(minimum_, power, minimum_.begin(), std::ranges::min);
  collecting_ = !interval_over_;
}

HeldCurves CurveHolder::Curves(const Scale& of_extremes, const Scale& of_average) const {
  const auto levels = [&](bool is_on, std::vector<float> power, const Scale& scale, float blank) {
    if (power.empty()) return std::vector(is_on ? points_ : 0, blank);
    std::ranges::replace_if(
        power, [](float value) { return std::isinf(value); }, kUnknown);
    scale(power);
    return power;
  };
  std::vector<float> average(sum_.size());
  std::ranges::transform(sum_, summed_, average.begin(),
                         [](double sum, int summed) { return static_cast<float>(sum / summed); });
  return {.maximum = levels(plan_.maximum, maximum_, of_extremes, kNoMaximum),
          .minimum = levels(plan_.minimum, minimum_, of_extremes, kNoMinimum),
          .average = levels(plan_.average, std::move(average), of_average, 0),
          .elapsed_s = elapsed_s_};
}

}  // namespace qelora::analysis
