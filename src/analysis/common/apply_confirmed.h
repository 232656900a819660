#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "frame/instrument.h"

namespace qelora::analysis {

/// Applies what the user has confirmed in a parameters dialog that listed the channels `shown`. The server's list may
/// have changed meanwhile: the analyser measures the channels that the dialog named, wherever they stand now. One that
/// has gone leaves the channel in use.
template <typename Settings>
void ApplyConfirmed(frame::Instrument<Settings>& analyser, Settings confirmed, const frame::ChannelList& shown) {
  const frame::ChannelList present = frame::ChannelList::Read(analyser.port());
  const auto follow = [&](std::int32_t& index, std::int32_t& id, std::int32_t index_in_use, std::int32_t id_in_use) {
    const std::int32_t named = shown[index].id;
    if (present[index].id == named) return;
    const std::optional<int> now = present.Find(named);
    index = now.value_or(index_in_use);
    id = now ? named : id_in_use;
  };

  const Settings& in_use = analyser.settings();
  if constexpr (requires { confirmed.channel; }) {
    follow(confirmed.channel, confirmed.channel_id, in_use.channel, in_use.channel_id);
  } else {
    for (std::size_t i = 0; i < confirmed.channels.size(); ++i) {
      follow(confirmed.channels[i], confirmed.channel_ids[i], in_use.channels[i], in_use.channel_ids[i]);
    }
  }
  analyser.RequestApply(confirmed);
}

}  // namespace qelora::analysis
