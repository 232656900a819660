#include "measurements/vibgauge/remote.h"

#include <algorithm>

#include "frame/remote_fields.h"

namespace qelora::vibgauge {
namespace {

/// `Validate` would keep the present kind in place of one that does not exist.
void SetValueKind(const unit::UnitCommand& command, Settings& settings) {
  settings.value_kind = std::clamp(ValueKind{command.Integer()}, ValueKind::kPeak, ValueKind::kAmplitude);
}

template <Quantity kQuantity>
void SetThreshold(const unit::UnitCommand& command, Settings& settings) {
  settings.thresholds[kQuantity] = command.value;
}

const frame::RemoteFields<Settings> kRecordFields{{2, SetValueKind}, {7, &Settings::band}};

const frame::RemoteFields<Settings> kProtectionFields{
    {3, SetThreshold<kAcceleration>},  {4, SetThreshold<kVelocity>},    {5, SetThreshold<kDisplacement>},
    {6, &Settings::threshold_control}, {8, &Settings::dry_contact},     {9, &Settings::hold_seconds},
    {10, &Settings::contact_channel},  {11, &Settings::digital_output}, {12, &Settings::output_bit},
};

}  // namespace

bool SetField(Settings& settings, const unit::UnitCommand& command, bool multi_channel) {
  return kRecordFields.Write(command, settings) || (!multi_channel && kProtectionFields.Write(command, settings));
}

}  // namespace qelora::vibgauge
