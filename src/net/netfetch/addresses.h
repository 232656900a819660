#pragma once

#include <netinet/in.h>

#include <QString>
#include <QStringList>

namespace qelora::netfetch {

/// In network order.
using Address = in_addr_t;

/// 255.255.255.255 for a text that is no address.
Address ParseAddress(const QString& text);
/// "10.0.0.7"
QString Dotted(Address address);
/// "(10.0.0.7)"
QString Bracketed(Address address);

/// This computer's addresses, dotted. Those of 127/8 do not count.
QStringList LocalAddressList();
bool IsLocalAddress(Address address);

/// What a sender puts before the group names of its channels: "description(address);".
QString GroupPrefix(const QString& description, Address address);
/// The chain as a server can hold it: descriptions are left out, those of the farthest senders first, but no address,
/// by which a receiver finds a loop.
QString ShortenChain(const QString& chain);
/// The addresses alone of the senders on such a chain.
QString AddressesOn(const QString& chain);
/// Whether a chain of such prefixes passes one of the addresses.
bool ContainsLocalAddress(const QStringList& addresses, const QString& chain);

}  // namespace qelora::netfetch
