#include "graphs/stripchart/known_channels.h"

#include <QRegularExpression>
#include <algorithm>
#include <set>
#include <utility>

namespace qelora::stripchart {
namespace {

/// As the server names an input that nobody has named, by its module's present place.
bool IsNamedByPlace(const frame::ChannelInfo& channel) {
  static const QRegularExpression kPattern("^Sig_\\d+_\\d+$");
  return kPattern.match(channel.name).hasMatch();
}

}  // namespace

frame::ChannelList KnownChannels::Complete(Settings& settings, const frame::ChannelList& present,
                                           std::span<const frame::AwaitedChannel> measured) {
  if (present.IsRecord()) return present;
  std::vector<frame::ChannelInfo> channels;
  for (int index = 0; index < present.Count(); ++index) channels.push_back(present[index]);
  KeepNames(channels);
  std::vector<frame::ChannelInfo> seen;
  std::map<QString, dataport::ChannelRef> bearers;
  for (int row = 0; row < settings.rows.count; ++row) {
    const std::int32_t id = settings.rows.channel_ids[row];
    std::int32_t& channel = settings.rows.channels[row];
    if (id == frame::kUnknownChannelId) continue;
    if (present[channel].id != id) {
      const bool is_measured = row < std::ssize(measured) && measured[row].live().id == id;
      channels.push_back(LastSeen(is_measured ? measured[row].live() : dataport::ChannelRef{.id = id}));
      channel = static_cast<std::int32_t>(channels.size()) - 1;
    }
    const frame::ChannelInfo& as_seen = seen.emplace_back(channels[channel]);
    const auto is_taken = [&](const QString& name) {
      return bearers.try_emplace(name, as_seen.Ref()).first->second != as_seen.Ref();
    };
    // While a module is away, another may have got its place.
    for (int number = 2; IsNamedByPlace(as_seen) && is_taken(channels[channel].name); ++number) {
      channels[channel].name = QString("%1 (%2)").arg(as_seen.name).arg(number);
    }
  }
  seen_ = std::move(seen);
  return frame::ChannelList(std::move(channels));
}

void KnownChannels::KeepNames(std::vector<frame::ChannelInfo>& channels) {
  std::vector<frame::ChannelInfo> kept = channels;
  std::set<QString> names;
  bool are_distinct = true;
  for (frame::ChannelInfo& channel : kept) {
    if (!IsNamedByPlace(channel)) continue;
    if (const auto known = place_names_.find(channel.number); known != place_names_.end()) channel.name = known->second;
    if (!channel.is_away) are_distinct &= names.insert(channel.name).second;
  }
  for (std::size_t i = 0; i < channels.size(); ++i) {
    if (!IsNamedByPlace(channels[i])) continue;
    if (are_distinct || channels[i].is_away) channels[i].name = kept[i].name;
    place_names_[channels[i].number] = channels[i].name;
  }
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
