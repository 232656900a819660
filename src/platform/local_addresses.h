#pragma once

#include <netinet/in.h>

#include <QString>
#include <vector>

namespace qelora::platform {

struct LocalAddress {
  in_addr address{};
  QString adapter;            ///< such as "eth0", also for its further addresses
  bool is_connected = false;  ///< The adapter is no loopback, and has a carrier.
};

/// Every IPv4 address outside 127/8 of the adapters that are up, in the system's order.
std::vector<LocalAddress> LocalAddresses();

}  // namespace qelora::platform
