#include "net/netfetch/addresses.h"

#include <arpa/inet.h>

#include <algorithm>

#include "platform/local_addresses.h"
#include "platform/network.h"
#include "server/shared/client_records.h"

namespace qelora::netfetch {
namespace {

/// Of a link "description(address)".
qsizetype DescriptionLength(const QString& link) {
  return std::max<qsizetype>(link.lastIndexOf('('), 0);
}

}  // namespace

Address ParseAddress(const QString& text) {
  return ::inet_addr(text.toLatin1());
}

QString Dotted(Address address) {
  return platform::ToString({address});
}

QString Bracketed(Address address) {
  return '(' + Dotted(address) + ')';
}

QStringList LocalAddressList() {
  QStringList addresses;
  for (const platform::LocalAddress& local : platform::LocalAddresses()) addresses << Dotted(local.address.s_addr);
  return addresses;
}

bool IsLocalAddress(Address address) {
  return LocalAddressList().contains(Dotted(address));
}

QString GroupPrefix(const QString& description, Address address) {
  const QString mark = Bracketed(address);
  return (description.endsWith(mark) ? description : description + mark) + ';';
}

QString ShortenChain(const QString& chain) {
  constexpr auto kLongest = std::ssize(decltype(server::VirtChanS::group_name){}) - 1;
  QStringList links = chain.split(';');
  qsizetype surplus = chain.size() - kLongest;
  // The last one is what the channel's own server calls its group.
  for (qsizetype link = links.size() - 2; link >= 0 && surplus > 0; --link) {
    const qsizetype description = DescriptionLength(links[link]);
    links[link].remove(0, description);
    surplus -= description;
  }
  return links.join(';');
}

QString AddressesOn(const QString& chain) {
  QStringList links = chain.split(';');
  links.removeLast();
  for (QString& link : links) link.remove(0, DescriptionLength(link));
  return links.join(';');
}

bool ContainsLocalAddress(const QStringList& addresses, const QString& chain) {
  const QString closed = chain + ';';
  return std::ranges::any_of(addresses, [&](const QString& address) { return closed.contains('(' + address + ");"); });
}

}  // namespace qelora::netfetch
