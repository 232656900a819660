#include "server/qxhost/wire_follower.h"

#include <algorithm>

#include "simulator/wire/ethernet_device.h"
#include "simulator/wire/usb_device.h"
#include "simulator/wire/wire_module.h"

namespace qelora::qxhost {
namespace {

using simulator::Bus;

/// Where the connection tools begin.
constexpr int kFirstEthernetNumber = 67;

QString PlaceOf(const simulator::Hardware& hardware) {
  return QString("стенд, №%1").arg(hardware.serial);
}

ModuleMaker ModuleMakerOf(const simulator::Hardware& hardware) {
  return [hardware](std::shared_ptr<drivers::Driver> driver) {
    return std::make_shared<simulator::WireModule>(std::move(driver), hardware);
  };
}

}  // namespace

void WireFollower::UnplugMissing(const simulator::Rig& rig) {
  std::erase_if(plugged_, [&](const Plugged& module) {
    const bool is_missing = std::ranges::count(rig, module.hardware, &simulator::ModuleSpec::hardware) == 0;
    if (is_missing) module.unplug();
    return is_missing;
  });
}

void WireFollower::PlugOrUpdate(const simulator::Rig& rig) {
  for (const simulator::ModuleSpec& spec : rig) {
    const simulator::Hardware& hardware = spec.hardware;
    if (!hardware.wire) continue;
    if (const auto known = std::ranges::find(plugged_, hardware, &Plugged::hardware); known != plugged_.end()) {
      known->set_surroundings(spec.surroundings);
      continue;
    }
    Plugged module{hardware, hardware.wire->is_opened ? NumberFor(hardware, rig) : simulator::kAnyNumber};
    if (hardware.wire->bus == Bus::kUsb) PlugIntoUsb(spec, module);
    if (hardware.wire->bus == Bus::kEthernet) PlugIntoEthernet(spec, module);
    if (hardware.wire->bus == Bus::kBluetooth) PlugIntoBluetooth(spec, module);
    plugged_.push_back(std::move(module));
  }
}

void WireFollower::PlugIntoUsb(const simulator::ModuleSpec& spec, Plugged& module) {
  const auto device = std::make_shared<simulator::UsbDevice>(spec);
  module.set_surroundings = std::bind_front(&simulator::UsbDevice::SetSurroundings, device);
  module.unplug = [this, key = device.get()] { buses_.usb.Detach(key); };
  buses_.usb.Attach(device.get(), {.family = *drivers::usb::FamilyOfType(spec.hardware.type),
                                   .device = device,
                                   .place = PlaceOf(spec.hardware),
                                   .number = module.number,
                                   .make_module = ModuleMakerOf(spec.hardware)});
}

void WireFollower::PlugIntoEthernet(const simulator::ModuleSpec& spec, Plugged& module) {
  const simulator::Wire& wire = *spec.hardware.wire;
  const Links::Own own{{spec.hardware.type, module.number}, ModuleMakerOf(spec.hardware), PlaceOf(spec.hardware)};
  module.set_surroundings =
      std::bind_front(&simulator::EthernetDevice::SetSurroundings, std::make_shared<simulator::EthernetDevice>(spec));
  module.unplug = [this, address = own.address, is_own = wire.is_opened] {
    if (is_own) buses_.links.CloseOwn(address);
  };
  if (wire.is_opened) buses_.links.OpenOwn(own, {wire.address.toStdString(), wire.port});
}

void WireFollower::PlugIntoBluetooth(const simulator::ModuleSpec& spec, Plugged& module) {
  const bool is_own = spec.hardware.wire->is_opened;
  const Links::Own own{{spec.hardware.type, module.number}, ModuleMakerOf(spec.hardware), PlaceOf(spec.hardware)};
  const auto device = std::make_shared<simulator::BluetoothDevice>(spec);
  const drivers::btlink::DeviceAddress on_air = buses_.radio.Add(device);
  module.set_surroundings = std::bind_front(&simulator::BluetoothDevice::SetSurroundings, device);
  module.unplug = [this, address = own.address, is_own, on_air] {
    if (is_own) buses_.links.CloseOwn(address);
    buses_.radio.Remove(on_air);
  };
  if (is_own) buses_.links.OpenOwn(own, on_air);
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
  int number = hardware.wire->bus == Bus::kEthernet ? kFirstEthernetNumber : 0;
  while (is_taken(number)) ++number;
  return number;
}

}  // namespace qelora::qxhost
