#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "simulator/wire/bluetooth_device.h"

namespace qelora::simulator {

/// The Bluetooth of a rig. There is one radio while it has a module, and an inquiry takes no time.
class EmulatedRadio : public drivers::btlink::Radio {
 public:
  using DeviceAddress = drivers::btlink::DeviceAddress;

  /// An inquiry finds the modules in the order of their coming.
  DeviceAddress Add(std::shared_ptr<BluetoothDevice> device);
  void Remove(DeviceAddress device);

  int Count() override;
  std::vector<drivers::btlink::BthDeviceEntry> Inquire(const std::stop_token& stop) override;
  void Pair(DeviceAddress device, const QString& passkey, const std::stop_token& stop) override;
  void Unpair(DeviceAddress device) override;
  platform::FileDescriptor Connect(DeviceAddress device, const std::stop_token& stop) override;

 private:
  struct Known {
    std::shared_ptr<BluetoothDevice> device;
    bool is_paired = false;
  };

  std::mutex mutex_;
  std::map<DeviceAddress, Known> devices_;
  DeviceAddress last_address_ = 0;
};

}  // namespace qelora::simulator
