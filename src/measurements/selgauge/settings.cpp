#include "measurements/selgauge/settings.h"

#include <limits>

#include "measurements/common/read_plan.h"

namespace qelora::selgauge {

void Validate(Settings& settings) {
  frame::Limit(settings.averaging, Averaging::kFast, Averaging::kVerySlow);
  settings.automatic = settings.automatic != 0;
  frame::Limit(settings.centre_hz, 0, std::numeric_limits<float>::max());
  frame::Limit(settings.band_hz, 0, std::numeric_limits<float>::max());
}

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz) {
  constexpr int kLongestBlock = 250'000;
  return measurements::PlanReading({settings.channel}, rate_hz,
                                   measurements::BlocksFor(settings.averaging, kLongestBlock));
}

}  // namespace qelora::selgauge
