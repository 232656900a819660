#include "measurements/straingauge/remote.h"

#include "platform/text.h"

namespace qelora::straingauge {

void ApplyCommand(const unit::UnitCommand& command, Settings& settings) {
  switch (command.code) {
    case kSetMeasured:
      settings.measured = command.Integer();
      settings.measured_id = frame::kUnknownChannelId;
      break;
    case kSetReference:
      settings.reference = command.Integer();
      settings.reference_id = frame::kUnknownChannelId;
      break;
    case kSetUseTable:
      settings.use_table = command.Integer();
      break;
    case kSetSensorKind:
      settings.sensor_kind = SensorKind{command.Integer()};
      break;
    case kSetSensitivity:
      settings.sensitivity_mv_per_v = command.value;
      break;
    case kSetRange:
      settings.range = command.value;
      break;
    case kSetCalibrationFile:
      platform::WriteField(settings.calibration_file, command.text);
      break;
    case kSetUnit:
      platform::WriteField(settings.unit, command.text);
      break;
    case kSetRelative:
      settings.relative = command.Integer();
      break;
    case kSetAlternatingCurrent:
      settings.alternating_current = command.Integer();
      break;
    case kSetInvert:
      settings.invert = command.Integer();
      break;
    case kSetResetTarget:
      settings.reset_target = command.value;
      break;
    case kSetSmoothing:
      settings.smoothing_ms = command.value;
      break;
  }
}

}  // namespace qelora::straingauge
