#include "simulator/wire/emulated_radio.h"

namespace qelora::simulator {

EmulatedRadio::DeviceAddress EmulatedRadio::Add(std::shared_ptr<BluetoothDevice> device) {
  const std::scoped_lock lock(mutex_);
  devices_[++last_address_].device = std::move(device);
  return last_address_;
}

void EmulatedRadio::Remove(DeviceAddress device) {
  const std::scoped_lock lock(mutex_);
  devices_.erase(device);
}

int EmulatedRadio::Count() {
  const std::scoped_lock lock(mutex_);
  return devices_.empty() ? 0 : 1;
}

std::vector<drivers::btlink::BthDeviceEntry> EmulatedRadio::Inquire(const std::stop_token&) {
  const std::scoped_lock lock(mutex_);
  std::vector<drivers::btlink::BthDeviceEntry> entries;
  for (const auto& [address, known] : devices_) {
    if (known.is_paired || known.device->IsInReach()) entries.push_back({address, known.device->DeviceClass()});
  }
  return entries;
}

void EmulatedRadio::Pair(DeviceAddress device, const QString& passkey, const std::stop_token&) {
  const std::scoped_lock lock(mutex_);
  const auto known = devices_.find(device);
  if (known != devices_.end() && passkey == drivers::btlink::kFactoryPasskey) known->second.is_paired = true;
}

void EmulatedRadio::Unpair(DeviceAddress device) {
  const std::scoped_lock lock(mutex_);
  if (const auto known = devices_.find(device); known != devices_.end()) known->second.is_paired = false;
}

platform::FileDescriptor EmulatedRadio::Connect(DeviceAddress device, const std::stop_token&) {
  const std::scoped_lock lock(mutex_);
  const auto known = devices_.find(device);
  return known != devices_.end() && known->second.is_paired ? known->second.device->Connect()
                                                            : platform::FileDescriptor();
}

}  // namespace qelora::simulator
