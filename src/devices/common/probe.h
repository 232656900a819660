#pragma once

// Whether anything answers at an address, and whether it is one of our modules. Any number of threads may ask at once.

#include <QString>
#include <chrono>
#include <optional>
#include <stop_token>

#include "devices/common/net_device.h"

namespace qelora::devices {

class CPing {
 public:
  /// One echo. In a process that may not ping, a connection to the entry's port stands in for it.
  static bool Ping(const NetDeviceEntry& entry, std::chrono::milliseconds timeout, const std::stop_token& stop);
};

class CArpTable {
 public:
  explicit CArpTable(QString path = "/proc/net/arp") : path_(std::move(path)) {}

  /// The type code in a module's hardware address. 0 for another machine, and before any traffic with the address.
  int DeviceTypeOf(const QString& address) const;

 private:
  const QString path_;
};

/// Pings up to `tries` times, each time waiting longer, and gives `DeviceTypeOf` the address. Empty without an answer.
std::optional<int> ProbeModule(const NetDeviceEntry& entry, int tries, const std::stop_token& stop);

}  // namespace qelora::devices
