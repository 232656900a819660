#include "measurements/common/read_plan.h"

#include <algorithm>
#include <cmath>

namespace qelora::measurements {

BlockRule BlocksFor(Averaging averaging, int most_samples) {
  if (averaging == Averaging::kFast) return {.step_s = 0.1, .steps = 3, .most_samples = most_samples};
  return {.step_s = averaging == Averaging::kSlow ? 1.0 : 10.0, .steps = 1, .most_samples = most_samples};
}

frame::ReadPlan PlanReading(std::vector<int> channels, double rate_hz, const BlockRule& rule) {
  const double wanted = std::trunc(rate_hz * rule.step_s) * rule.steps;
  const double length = wanted >= 1 ? wanted : std::max(1.0, rate_hz);
  return {.channels = std::move(channels),
          .step_s = rule.step_s,
          .length = static_cast<int>(std::min<double>(length, rule.most_samples)),
          .start = frame::StartRule::kPastSecond,
          .accept = frame::Accept::kWithoutNan};
}

}  // namespace qelora::measurements
