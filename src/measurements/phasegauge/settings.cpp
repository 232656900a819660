#include "measurements/phasegauge/settings.h"

#include "measurements/common/read_plan.h"

namespace qelora::phasegauge {

void Validate(Settings& settings) {
  frame::Limit(settings.averaging, Averaging::kFast, Averaging::kSlow);
}

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz) {
  constexpr int kLongestBlock = 500'000;
  return measurements::PlanReading({settings.reference, settings.measured}, rate_hz,
                                   measurements::BlocksFor(settings.averaging, kLongestBlock));
}

}  // namespace qelora::phasegauge
