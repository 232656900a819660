#include "measurements/vibgauge/remote.h"

#include <algorithm>

namespace qelora::vibgauge {
namespace {

constexpr int kSetValueKind = 2;
constexpr int kSetFirstThreshold = 3;
constexpr int kSetBand = 7;

constexpr struct {
  int code;
  std::int32_t Settings::*field;
} kIntegerCommands[] = {
    {6, &Settings::threshold_control}, {kSetBand, &Settings::band},      {8, &Settings::dry_contact},
    {9, &Settings::hold_seconds},      {10, &Settings::contact_channel}, {11, &Settings::digital_output},
    {12, &Settings::output_bit},
};

}  // namespace

bool SetField(Settings& settings, const unit::UnitCommand& command, bool multi_channel) {
  if (command.code == kSetValueKind) {
    settings.value_kind = std::clamp(ValueKind{command.Integer()}, ValueKind::kPeak, ValueKind::kAmplitude);
    return true;
  }
  if (multi_channel && command.code != kSetBand) return false;
  if (command.code >= kSetFirstThreshold && command.code < kSetFirstThreshold + kQuantities) {
    settings.thresholds[command.code - kSetFirstThreshold] = command.value;
    return true;
  }
  for (const auto& [code, field] : kIntegerCommands) {
    if (code != command.code) continue;
    settings.*field = command.Integer();
    return true;
  }
  return false;
}

}  // namespace qelora::vibgauge
