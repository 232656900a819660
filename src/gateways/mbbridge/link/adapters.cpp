#include "gateways/mbbridge/link/adapters.h"

#include <ifaddrs.h>
#include <net/if.h>

#include <set>
#include <string_view>

namespace qelora::mbbridge {

std::vector<LocalAddress> ReadLocalAddresses() {
  ifaddrs* list = nullptr;
  if (::getifaddrs(&list) != 0) return {};
  std::vector<LocalAddress> addresses;
  std::set<std::string_view> adapters;
  for (const ifaddrs* item = list; item; item = item->ifa_next) {
    if (!item->ifa_addr || item->ifa_addr->sa_family != AF_INET) continue;
    if ((item->ifa_flags & (IFF_UP | IFF_RUNNING | IFF_LOOPBACK)) != (IFF_UP | IFF_RUNNING)) continue;
    const std::string_view label = item->ifa_name;  // Such as "eth0:1".
    addresses.push_back({reinterpret_cast<const sockaddr_in*>(item->ifa_addr)->sin_addr.s_addr,
                         adapters.insert(label.substr(0, label.find(':'))).second});
  }
  ::freeifaddrs(list);
  return addresses;
}

}  // namespace qelora::mbbridge
