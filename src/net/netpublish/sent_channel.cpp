#include "net/netpublish/sent_channel.h"

namespace qelora::netpublish {

using dataport::ChannelKind;

std::optional<SentChannel> SentChannel::At(dataport::CDataportCtrl& port, int index) {
  const std::optional<int> id = port.ChannelId(index);
  if (!id) return std::nullopt;
  return SentChannel{
      .description = {port.Commentary(index), port.Conversion(index), port.GroupName(index), port.Frequency(index),
                      port.Sense(index), port.MaxLevel(index), port.MinLevel(index), port.Reference(index)},
      .status = {static_cast<int>(port.Kind(index).value_or(ChannelKind::kGone)), *id},
      .cursor = {port, index}};
}

}  // namespace qelora::netpublish
