#pragma once

#include <QByteArray>

#include "simulator/sensors/sensor_rig.h"

namespace qelora::simulator {

/// The page that has a field of each of the types 1 to 17, and the calibration table with its points of type 18.
inline constexpr int kSampleSettingsStructure = 100;
inline constexpr int kCalibrationStructure = 273;

struct SensorAreas {
  QByteArray values;
  QByteArray descriptions;
};

/// What a simulated sensor holds when it is plugged in. Section 0 has its channels, event channels, identity and clock,
/// in that order; section 2 has the two pages above.
SensorAreas BuildSensorAreas(const SmartSensorSpec& sensor);

}  // namespace qelora::simulator
