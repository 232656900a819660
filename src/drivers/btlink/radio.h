#pragma once

#include <QString>
#include <chrono>
#include <cstdint>
#include <stop_token>
#include <vector>

#include "platform/file_descriptor.h"

namespace qelora::drivers::btlink {

/// The 48 bits that name a Bluetooth device. No device has 0.
using DeviceAddress = std::uint64_t;

/// The classes of device of the two families.
inline constexpr std::uint32_t kTomuClass = 0x882000;
inline constexpr std::uint32_t kOscClass = 0x884000;
/// What a module asks for as it comes from the factory.
inline constexpr char kFactoryPasskey[] = "0000";

inline constexpr std::chrono::milliseconds kInquiryTime{12'800};

struct BthDeviceEntry {
  DeviceAddress address = 0;
  std::uint32_t device_class = 0;
};

/// The computer's Bluetooth. Any thread may call, and a call that waits returns soon after a stop.
class Radio {
 public:
  virtual ~Radio() = default;

  /// Of the radios that are switched on. All else uses the first.
  virtual int Count() = 0;
  /// The devices in reach, and those that the computer remembers.
  virtual std::vector<BthDeviceEntry> Inquire(const std::stop_token& stop) = 0;
  /// A device that is paired stays so. A failure shows when connecting.
  virtual void Pair(DeviceAddress device, const QString& passkey, const std::stop_token& stop) = 0;
  virtual void Unpair(DeviceAddress device) = 0;
  /// A stream socket to the device's serial port; invalid after a failure.
  virtual platform::FileDescriptor Connect(DeviceAddress device, const std::stop_token& stop) = 0;
};

}  // namespace qelora::drivers::btlink
