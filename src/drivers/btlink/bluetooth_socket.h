#pragma once

#include "drivers/btlink/radio.h"
#include "drivers/link/link_socket.h"

namespace qelora::drivers::btlink {

/// The connection to one module's serial port.
class CBthSocket : public link::LinkSocket {
 public:
  CBthSocket(Radio& radio, DeviceAddress device) : radio_(radio), device_(device) {}

  /// Pairs with the user's passkey, and connects.
  bool Connect(const std::stop_token& closing);
  void Unpair() { radio_.Unpair(device_); }

 private:
  Radio& radio_;
  const DeviceAddress device_;
};

}  // namespace qelora::drivers::btlink
