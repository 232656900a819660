#include "gateways/mbbridge/link/adapters.h"

#include <set>

#include "platform/local_addresses.h"

namespace qelora::mbbridge {

std::vector<LocalAddress> ReadLocalAddresses() {
  std::vector<LocalAddress> addresses;
  std::set<QString> adapters;
  for (const platform::LocalAddress& local : platform::LocalAddresses()) {
    if (local.is_connected) addresses.push_back({local.address.s_addr, adapters.insert(local.adapter).second});
  }
  return addresses;
}

}  // namespace qelora::mbbridge
