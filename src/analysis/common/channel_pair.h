#pragma once

#include <cstddef>

#include "frame/channel_list.h"

namespace qelora::analysis {

/// Makes the `channels` and `channel_ids` of a cross analyser's settings valid. An index that differs from the one
/// `in_use` is a new choice; one that does not follows its channel through a change of the server's list.
template <typename Settings>
void ResolveChannelPair(Settings& settings, const Settings& in_use, const frame::ChannelList& channels) {
  for (std::size_t i = 0; i < settings.channels.size(); ++i) {
    const bool kept = settings.channels[i] == in_use.channels[i];
    settings.channel_ids[i] = kept ? in_use.channel_ids[i] : frame::kUnknownChannelId;
    channels.Resolve(settings.channels[i], settings.channel_ids[i]);
  }
}

}  // namespace qelora::analysis
