#include "devices/common/net_device.h"

#include <arpa/inet.h>

#include <array>
#include <set>

#include "platform/network.h"
#include "qxadc/device_type.h"

namespace qelora::devices {

bool NetDeviceEntry::CanBeOpened() const {
  return !IsEmpty() && type >= 0 && type < qxadc::kTypeCount;
}

std::optional<in_addr> ParseAddress(const QString& text) {
  in_addr address{};
  return ::inet_pton(AF_INET, text.toLatin1(), &address) == 1 ? std::optional(address) : std::nullopt;
}

QString EntryAddress(const QString& text) {
  return platform::ToString(ParseAddress(text).value_or(in_addr{}));
}

void AssignDspNumbers(std::span<NetDeviceEntry> entries) {
  std::array<int, qxadc::kTypeCount> counts{};
  for (NetDeviceEntry& entry : entries) {
    if (entry.CanBeOpened()) entry.dsp = kFirstNetDsp + counts[entry.type]++;
  }
}

void CorrectType(std::span<NetDeviceEntry> entries, std::size_t index, int type) {
  NetDeviceEntry& entry = entries[index];
  if (entry.type == type) return;
  std::set<int> taken;
  for (const NetDeviceEntry& other : entries) {
    if (other.type == type && !other.IsEmpty()) taken.insert(other.dsp);
  }
  entry.type = type;
  entry.dsp = kFirstNetDsp;
  while (taken.contains(entry.dsp)) ++entry.dsp;
}

}  // namespace qelora::devices
