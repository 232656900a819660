#include "analysis/eventtrigger/remote.h"

#include <cmath>

#include "frame/remote_fields.h"

namespace qelora::eventtrigger {
namespace {

using unit::UnitCommand;

auto ChannelOf(int component) {
  return [component](const UnitCommand& command, Settings& s) { s.ChooseChannel(component, command.Integer()); };
}

auto SwitchOf(std::uint8_t Settings::*is_on) {
  return [is_on](const UnitCommand& command, Settings& s) { s.*is_on = command.value != 0; };
}

const frame::RemoteFields<Settings> kRemoteFields{
    {kComponents, &Settings::components},
    {kChannelX, ChannelOf(0)},
    {kChannelY, ChannelOf(1)},
    {kChannelZ, ChannelOf(2)},
    {kLowEdge, [](const UnitCommand& command, Settings& s) { s.band.low_hz = command.value; }},
    {kHighEdge, [](const UnitCommand& command, Settings& s) { s.band.high_hz = command.value; }},
    {kShortWindow, [](const UnitCommand& command, Settings& s) { s.windows.short_s = command.value; }},
    {kLongWindow, [](const UnitCommand& command, Settings& s) { s.windows.long_s = command.value; }},
    {kThreshold, &Settings::threshold},
    {kPublish, SwitchOf(&Settings::publishes)},
    {kSaveEvents, SwitchOf(&Settings::saves_events)},
    {kKeepLog, SwitchOf(&Settings::keeps_log)},
    {kMonitoring, SwitchOf(&Settings::monitoring)},
    {kCompression,
     [](UnitCommand command, Settings& s) {
       command.value = std::round(command.value);
       s.compression = command.Integer();
     }},
};

}  // namespace

std::optional<Settings> PendingSettings::Take(const UnitCommand& command, Settings present) {
  if (command.code != kApply) {
    std::erase_if(commands_, [&](const UnitCommand& earlier) { return earlier.code == command.code; });
    if (kRemoteFields.Write(command, present)) commands_.push_back(command);
    return std::nullopt;
  }
  EditedEdge edited = EditedEdge::kBoth;
  for (const UnitCommand& change : std::exchange(commands_, {})) {
    kRemoteFields.Write(change, present);
    if (change.code == kLowEdge) edited = EditedEdge::kLow;
    if (change.code == kHighEdge) edited = EditedEdge::kHigh;
  }
  present.band = CConfineParamEventtrigger(present.rate_hz).ClampBand(present.band, edited);
  return present;
}

std::vector<std::pair<Code, float>> ReportOf(const Settings& settings) {
  return {{kComponentsInUse, settings.components},  {kChannelX, settings.channels[0]},
          {kChannelY, settings.channels[1]},        {kChannelZ, settings.channels[2]},
          {kLowEdge, settings.band.low_hz},         {kHighEdge, settings.band.high_hz},
          {kShortWindow, settings.windows.short_s}, {kLongWindow, settings.windows.long_s},
          {kThreshold, settings.threshold}};
}

}  // namespace qelora::eventtrigger
