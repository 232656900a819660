#include "platform/local_addresses.h"

#include <ifaddrs.h>
#include <net/if.h>

namespace qelora::platform {

std::vector<LocalAddress> LocalAddresses() {
  ifaddrs* list = nullptr;
  if (::getifaddrs(&list) != 0) return {};
  std::vector<LocalAddress> addresses;
  for (const ifaddrs* item = list; item; item = item->ifa_next) {
    if (!item->ifa_addr || item->ifa_addr->sa_family != AF_INET || !(item->ifa_flags & IFF_UP)) continue;
    const in_addr address = reinterpret_cast<const sockaddr_in*>(item->ifa_addr)->sin_addr;
    if (ntohl(address.s_addr) >> IN_CLASSA_NSHIFT == IN_LOOPBACKNET) continue;
    addresses.push_back({.address = address,
                         .adapter = QString::fromLocal8Bit(item->ifa_name).section(':', 0, 0),
                         .is_connected = (item->ifa_flags & (IFF_RUNNING | IFF_LOOPBACK)) == IFF_RUNNING});
  }
  ::freeifaddrs(list);
  return addresses;
}

}  // namespace qelora::platform
