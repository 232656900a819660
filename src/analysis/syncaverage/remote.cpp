#include "analysis/syncaverage/remote.h"

#include <algorithm>

#include "frame/remote_fields.h"

namespace qelora::syncaverage {
namespace {

using unit::UnitCommand;

auto ChannelOf(Input input) {
  return [input](const UnitCommand& command, Settings& s) { s.channels[input] = command.Integer(); };
}

auto GearWheel(int wheel) {
  return [wheel](const UnitCommand& command, Settings& s) { s.gear_teeth[wheel] = command.Integer(); };
}

void TakeIntegration(const UnitCommand& command, Settings& s) {
  using enum analysis::Integration;
  const analysis::Integration code{command.Integer()};
  s.integration = code >= kSecondDerivative && code <= kDoubleIntegral ? code : kNone;
}

const frame::RemoteFields<Settings> kRemoteFields{
    {0, ChannelOf(kSignal)},
    {1, ChannelOf(kReference)},
    {2, &Settings::rising_edge},
    {3, TakeIntegration},
    {4, &Settings::decibels},
    {5, &Settings::averaging_s},
    {6, &Settings::spectrum},
    {7, &Settings::spectrogram},
    {8, &Settings::spectrogram_3d},
    {9, [](const UnitCommand& command, Settings& s) { s.orders = std::clamp(command.Integer(), 3, 200); }},
    {10, &Settings::polar},
    {11, &Settings::wheel},
    {12, [](const UnitCommand& command, Settings& s) { s.wheel_teeth = std::max(command.Integer(), 4); }},
    {13, &Settings::decade},
    {14, &Settings::ratio_is_typed},
    {15, [](const UnitCommand& command, Settings& s) { s.typed_ratio = std::max(kSmallestRatio, command.value); }},
    {16, GearWheel(0)},
    {17, GearWheel(1)},
    {18, GearWheel(2)},
    {19, GearWheel(3)},
    {20, GearWheel(4)},
    {21, GearWheel(5)},
};

}  // namespace

bool ChangeSettings(const UnitCommand& command, Settings& settings) {
  return kRemoteFields.Write(command, settings);
}

}  // namespace qelora::syncaverage
