#include "measurements/straingauge/settings.h"

#include <cmath>

#include "measurements/straingauge/calibration.h"
#include "platform/files.h"
#include "platform/text.h"

namespace qelora::straingauge {

void Validate(Settings& settings) {
  if (settings.sensor_kind != SensorKind::kGauge) settings.sensor_kind = SensorKind::kTransducer;
  for (const auto number :
       {&Settings::sensitivity_mv_per_v, &Settings::range, &Settings::reset_target, &Settings::smoothing_ms}) {
    if (!std::isfinite(settings.*number)) settings.*number = Settings{}.*number;
  }
  platform::TerminateField(settings.unit);
  platform::WriteField(settings.calibration_file, platform::BareName(platform::ReadField(settings.calibration_file)));
}

}  // namespace qelora::straingauge
