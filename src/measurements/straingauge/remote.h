#pragma once

#include "activex/unit/unit_messages.h"
#include "measurements/straingauge/settings.h"

namespace qelora::straingauge {

enum RemoteCode {
  kSetMeasured = 0,
  kSetReference = 1,
  kSetUseTable = 2,
  kSetSensorKind = 3,
  kSetSensitivity = 4,
  kSetRange = 5,
  kSetCalibrationFile = 6,
  kSetUnit = 7,
  kSetRelative = 8,
  kSetAlternatingCurrent = 9,
  kSetInvert = 10,
  kSetResetTarget = 12,
  kSetSmoothing = 13,
  kReset = 14,
};

/// Writes the setting that a unit host's command names, if it names one. The result needs validating.
void ApplyCommand(const unit::UnitCommand& command, Settings& settings);

}  // namespace qelora::straingauge
