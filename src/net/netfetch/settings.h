#pragma once

// The list of senders as netfetch00.cfg and the panel have it.

#include <QByteArray>
#include <vector>

#include "net/netfetch/addresses.h"

namespace qelora::netfetch {

inline constexpr qint64 kLongestSettingsFile = 5039;

struct ListedSender {
  Address address;
  bool connects;

  bool operator==(const ListedSender&) const = default;
};

QByteArray WriteBlock(const std::vector<Address>& senders);
/// Empty for another program's block.
std::vector<ListedSender> ReadBlock(const QByteArray& block);

}  // namespace qelora::netfetch
