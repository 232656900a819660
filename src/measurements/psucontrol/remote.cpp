#include "measurements/psucontrol/remote.h"

namespace qelora::psucontrol {
namespace {

/// The codes below these are the limits, by `Quantity`.
enum RemoteCode { kSetTracking = 4, kSetBeep = 5, kSetDigitalSupply = 6, kSetOutputs = 8 };

}  // namespace

Command CommandOf(const unit::UnitCommand& command) {
  const bool on = command.Integer() != 0;
  switch (command.code) {
    case kVoltage1:
    case kVoltage2:
    case kCurrent1:
    case kCurrent2:
      return [command](PsuDevice& device) { return device.SetLimit(Quantity(command.code), command.value); };
    case kSetTracking:
      return [on](PsuDevice& device) { return device.SetTracking(on); };
    case kSetBeep:
      return [on](PsuDevice& device) { return device.SetBeep(on); };
    case kSetDigitalSupply: {
      const DigitalSupply kind{command.Integer()};
      if (kind < DigitalSupply::kOff || kind > DigitalSupply::k5V) return {};
      return [kind](PsuDevice& device) { return device.SetDigitalSupply(kind); };
    }
    case kSetOutputs:
      return [on](PsuDevice& device) { return device.SetOutputs(on); };
    default:
      return {};
  }
}

std::vector<float> ReportOf(const Snapshot& snapshot) {
  const PsuState& state = snapshot.state;
  std::vector<float> report(snapshot.readings.begin(), snapshot.readings.end());
  for (const int word :
       {state.limits_current[0], state.limits_current[1], state.tracking, static_cast<int>(state.digital_supply),
        state.outputs, state.flag7, state.flag8, state.beep, state.flag10}) {
    report.push_back(static_cast<float>(word));
  }
  for (const float limit : state.limits) report.push_back(limit);
  return report;
}

}  // namespace qelora::psucontrol
