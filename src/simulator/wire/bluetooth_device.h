#pragma once

#include "drivers/btlink/frames.h"
#include "drivers/btlink/radio.h"
#include "simulator/wire/socket_device.h"

namespace qelora::simulator {

/// A module with a Bluetooth serial port. Its converters go on when the connection has ended.
class BluetoothDevice : public SocketDevice {
 public:
  explicit BluetoothDevice(const ModuleSpec& spec);

  std::uint32_t DeviceClass() const { return device_class_; }
  bool IsInReach();
  /// The computer's end of a new connection, which ends the one before. Invalid while the module is down.
  platform::FileDescriptor Connect();

 private:
  void Serve(std::vector<pollfd>& watched) override;
  void TakeFrames();
  void Answer(const qxadc::CardCommand& reply);
  void SendSamples();

  const std::uint32_t device_class_;
  FramePort port_{sizeof(drivers::btlink::BthFrame)};
  std::jthread thread_;
};

}  // namespace qelora::simulator
