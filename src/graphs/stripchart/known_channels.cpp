#include "graphs/stripchart/known_channels.h"

#include <QRegularExpression>
#include <algorithm>
#include <utility>

namespace qelora::stripchart {

bool IsNamedByPlace(const frame::ChannelInfo& channel) {
  static const QRegularExpression kPattern(R"(^Sig_\d+_\d+( \(\d+\))?$)");
  return kPattern.match(channel.name).hasMatch();
}

frame::ChannelList KnownChannels::Complete(Settings& settings, const frame::ChannelList& present,
                                           std::span<const frame::AwaitedChannel> measured) {
  if (present.IsRecord()) return present;
  std::vector<frame::ChannelInfo> channels;
  for (int index = 0; index < present.Count(); ++index) channels.push_back(present[index]);
  std::vector<frame::ChannelInfo> seen;
  std::map<QString, dataport::ChannelRef> bearers;
  for (const frame::ChannelInfo& channel : channels) {
    if (!channel.is_away) bearers.try_emplace(channel.name, channel.Ref());
  }
  for (int row = 0; row < settings.rows.count; ++row) {
    const std::int32_t id = settings.rows.channel_ids[row];
    std::int32_t& channel = settings.rows.channels[row];
    if (id == frame::kUnknownChannelId) continue;
    if (present[channel].id != id) {
      const bool is_measured = row < std::ssize(measured) && measured[row].live().id == id;
      channels.push_back(LastSeen(is_measured ? measured[row].live() : dataport::ChannelRef{.id = id}));
      channel = static_cast<std::int32_t>(channels.size()) - 1;
    }
    seen.push_back(channels[channel]);
  }
  for (frame::ChannelInfo& channel : channels) {
    const auto is_taken = [&](const QString& name) {
      return bearers.try_emplace(name, channel.Ref()).first->second != channel.Ref();
    };
    // While a module is away, another may have got its place.
    const QString name = channel.name;
    for (int number = 2; IsNamedByPlace(channel) && is_taken(channel.name); ++number) {
      channel.name = QString("%1 (%2)").arg(name).arg(number);
    }
  }
  seen_ = std::move(seen);
  return frame::ChannelList(std::move(channels));
}

frame::ChannelInfo KnownChannels::LastSeen(const dataport::ChannelRef& channel) const {
  const auto seen = std::ranges::find_if(seen_, [&](const frame::ChannelInfo& each) {
    return channel.number != 0 ? each.Ref() == channel : each.id == channel.id;
  });
  if (seen == seen_.end()) return {.id = channel.id};
  frame::ChannelInfo known = *seen;
  known.newest = std::max(known.newest, channel.newest);
  return known;
}

}  // namespace qelora::stripchart
