#include "measurements/psucontrol/remote.h"

namespace qelora::psucontrol {

std::optional<Wish> WishOf(const unit::UnitCommand& command) {
  const Setting setting{command.code};
  const int choice = command.Integer();
  switch (setting) {
    case Setting::kVoltageLimit1:
    case Setting::kVoltageLimit2:
    case Setting::kCurrentLimit1:
    case Setting::kCurrentLimit2:
      return Wish{setting, WithinRange(static_cast<Quantity>(command.code), command.value)};
    case Setting::kTracking:
    case Setting::kBeep:
    case Setting::kOutputs:
      return Wish{setting, choice != 0 ? 1.0f : 0.0f};
    case Setting::kDigitalSupply:
      if (choice < 0 || choice > static_cast<int>(DigitalSupply::k5V)) return std::nullopt;
      return Wish{setting, static_cast<float>(choice)};
  }
  return std::nullopt;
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
