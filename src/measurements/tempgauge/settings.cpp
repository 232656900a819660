#include "measurements/tempgauge/settings.h"

#include "measurements/common/read_plan.h"
#include "measurements/tempgauge/thermometer.h"

namespace qelora::tempgauge {

void Validate(Settings& settings) {
  constexpr float kLargestOffsetDeg = 100;
  frame::Limit(settings.sensor, 0, std::ssize(kSensors) - 1);
  frame::Limit(settings.offset_deg, -kLargestOffsetDeg, kLargestOffsetDeg);
}

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz) {
  constexpr measurements::BlockRule kOneSecond{.step_s = 1, .steps = 1, .most_samples = 20'000};
  frame::ReadPlan plan = measurements::PlanReading({settings.measured, settings.reference}, rate_hz, kOneSecond);
  plan.step_s = 0.1;
  plan.accept = frame::Accept::kRead;  // A gap is shown as such.
  return plan;
}

}  // namespace qelora::tempgauge
