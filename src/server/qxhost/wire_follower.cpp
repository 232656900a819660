#include "server/qxhost/wire_follower.h"

#include <algorithm>

#include "simulator/wire/wire_module.h"

namespace qelora::qxhost {

void WireFollower::UnplugMissing(const simulator::Rig& rig) {
  std::erase_if(plugged_, [&](const Plugged& module) {
    const bool is_missing = std::ranges::count(rig, module.hardware, &simulator::ModuleSpec::hardware) == 0;
    if (is_missing) modules_.Detach(module.device.get());
    return is_missing;
  });
}

void WireFollower::PlugOrUpdate(const simulator::Rig& rig) {
  for (const simulator::ModuleSpec& spec : rig) {
    const simulator::Hardware& hardware = spec.hardware;
    if (!hardware.wire) continue;
    if (const auto known = std::ranges::find(plugged_, hardware, &Plugged::hardware); known != plugged_.end()) {
      known->device->SetSurroundings(spec.surroundings);
      continue;
    }
    const Plugged& module = plugged_.emplace_back(
        Plugged{hardware, NumberFor(hardware, rig), std::make_shared<simulator::UsbDevice>(spec)});
    modules_.Attach(module.device.get(), {.family = *drivers::usb::FamilyOfType(hardware.type),
                                          .device = module.device,
                                          .place = QString("стенд, №%1").arg(hardware.serial),
                                          .number = module.number,
                                          .make_module = [hardware](std::shared_ptr<drivers::Driver> driver) {
                                            return std::make_shared<simulator::WireModule>(std::move(driver), hardware);
                                          }});
  }
}

int WireFollower::NumberFor(const simulator::Hardware& hardware, const simulator::Rig& rig) const {
  if (hardware.number != simulator::kAnyNumber) return hardware.number;
  const auto is_taken = [&](int number) {
    const auto is_given = [&](const Plugged& other) {
      return other.hardware.type == hardware.type && other.number == number;
    };
    const auto is_named = [&](const simulator::ModuleSpec& other) {
      return other.hardware.type == hardware.type && other.hardware.number == number;
    };
    return std::ranges::any_of(plugged_, is_given) || std::ranges::any_of(rig, is_named);
  };
  int number = 0;
  while (is_taken(number)) ++number;
  return number;
}

}  // namespace qelora::qxhost
