#include "measurements/straingauge/program.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "measurements/common/read_plan.h"

namespace qelora::straingauge {

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz) {
  constexpr int kLongestBlock = 500'000;
  std::vector<int> channels{settings.measured};
  if (settings.relative) channels.push_back(settings.reference);
  const int steps = static_cast<int>(std::clamp<double>(settings.smoothing_ms / kStepMs, 1, kLongestBlock));
  return measurements::PlanReading(std::move(channels), rate_hz,
                                   {.step_s = kStepMs / 1000, .steps = steps, .most_samples = kLongestBlock});
}

}  // namespace qelora::straingauge
