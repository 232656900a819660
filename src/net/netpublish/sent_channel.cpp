#include "net/netpublish/sent_channel.h"

namespace qelora::netpublish {

using dataport::ChannelKind;

std::optional<SentChannel> SentChannel::At(const dataport::CDataportCtrl& port, int index) {
  const std::optional<int> id = port.ChannelId(index);
  if (!id) return std::nullopt;
  return SentChannel{
      .description = {port.Commentary(index), port.Conversion(index), port.GroupName(index), port.Frequency(index),
                      port.Sense(index), port.MaxLevel(index), port.MinLevel(index), port.Reference(index)},
      .status = {static_cast<int>(port.Kind(index).value_or(ChannelKind::kGone)), *id},
      .index = index};
}

bool SentChannel::IsAt(const dataport::CDataportCtrl& port, int place) const {
  if (port.ChannelId(place) != status.id || port.Frequency(place) != description.rate_hz) return false;
  // Channels that come from different computers may have one identity; their groups tell them apart.
  return !description.group.contains(");") || port.GroupName(place) == description.group;
}

bool SentChannel::Locate(const dataport::CDataportCtrl& port) {
  if (IsInPlace(port)) return true;
  for (int place = 0; place < port.QuanChan(); ++place) {
    if (!IsAt(port, place)) continue;
    index = place;
    return true;
  }
  return false;
}

bool SentChannel::IsSameAs(const SentChannel& other) const {
  return status.id == other.status.id && description.rate_hz == other.description.rate_hz &&
         description.group == other.description.group;
}

}  // namespace qelora::netpublish
