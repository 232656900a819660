#include "measurements/straingauge/settings.h"

#include <algorithm>
#include <cmath>

#include "measurements/common/read_plan.h"
#include "measurements/straingauge/calibration.h"
#include "platform/text.h"

namespace qelora::straingauge {

void Validate(Settings& settings, const frame::ChannelList& channels) {
  channels.Resolve(settings.measured, settings.measured_id);
  channels.Resolve(settings.reference, settings.reference_id);
  if (settings.sensor_kind != SensorKind::kGauge) settings.sensor_kind = SensorKind::kTransducer;
  for (const auto number :
       {&Settings::sensitivity_mv_per_v, &Settings::range, &Settings::reset_target, &Settings::smoothing_ms}) {
    if (!std::isfinite(settings.*number)) settings.*number = Settings{}.*number;
  }
  platform::TerminateField(settings.unit);
  platform::WriteField(settings.calibration_file, BareName(platform::ReadField(settings.calibration_file)));
}

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz) {
  constexpr int kLongestBlock = 500'000;
  std::vector<int> channels{settings.measured};
  if (settings.relative) channels.push_back(settings.reference);
  const int steps = static_cast<int>(std::clamp<double>(settings.smoothing_ms / kStepMs, 1, kLongestBlock));
  return measurements::PlanReading(std::move(channels), rate_hz,
                                   {.step_s = kStepMs / 1000, .steps = steps, .most_samples = kLongestBlock});
}

}  // namespace qelora::straingauge
