#pragma once

#include <netinet/in.h>

#include <vector>

namespace qelora::mbbridge {

struct LocalAddress {
  in_addr_t address = 0;  ///< In network order.
  bool is_first_of_adapter = true;

  bool operator==(const LocalAddress&) const = default;
};

/// The IPv4 addresses of the adapters that are up and not loopback.
std::vector<LocalAddress> ReadLocalAddresses();

}  // namespace qelora::mbbridge
