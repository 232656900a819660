#include "graphs/stripchart/known_channels.h"

namespace qelora::stripchart {

frame::ChannelList KnownChannels::Complete(Settings& settings, const frame::ChannelList& present) {
  if (present.IsRecord()) return present;
  std::vector<frame::ChannelInfo> channels;
  for (int index = 0; index < present.Count(); ++index) {
    channels.push_back(present[index]);
    seen_[present[index].id] = present[index];
  }
  for (int row = 0; row < settings.rows.count; ++row) {
    const std::int32_t id = settings.rows.channel_ids[row];
    if (id == frame::kUnknownChannelId || present[settings.rows.channels[row]].id == id) continue;
    settings.rows.channels[row] = static_cast<std::int32_t>(channels.size());
    const auto seen = seen_.find(id);
    channels.push_back(seen != seen_.end() ? seen->second : frame::ChannelInfo{.id = id});
  }
  return frame::ChannelList(std::move(channels));
}

}  // namespace qelora::stripchart
