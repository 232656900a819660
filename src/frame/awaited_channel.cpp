#include "frame/awaited_channel.h"

#include <algorithm>

namespace qelora::frame {

void AwaitedChannel::Find(std::int32_t& index, std::int32_t& id, const ChannelList& channels) const {
  // A record's and the demonstration's channels have their places for identities, and those have ended.
  const bool has_ended = !channels.Find(id) || (is_played_ && index == index_ && !channels.IsRecord());
  if (id == index && has_ended) id = live_.id;
  const bool is_other = id != live_.id || (index != index_ && channels[index].id == id);
  if (id == kUnknownChannelId || is_other) return channels.Locate(index, id);

  const bool is_in_place = live_.number == 0 && channels[place_].id == id;
  if (const std::optional<int> found = is_in_place ? place_ : channels.Locate(live_)) {
    index = *found;
    id = channels[index].id;
  } else if (channels.IsRecord()) {
    index = std::clamp(place_, 0, channels.Count() - 1);
    while (!channels[index].from_record) --index;
  } else if (index >= channels.Count() || channels[index].id == id) {
    index = -1;
  }
}

void AwaitedChannel::Follow(int index, std::int32_t id, const ChannelList& channels) {
  index_ = index;
  const ChannelInfo& listed = channels[index];
  is_played_ = listed.from_record && listed.id == id;
  if (listed.is_demonstration && (id == listed.id || id == kUnknownChannelId)) {
    place_ = index;
    live_ = {};
    return;
  }
  const bool is_of_ended_record = id == index && listed.id != id;
  // Beside a record only a twin may be listed of what a file names.
  const bool is_uncertain = channels.IsRecord() && live_.number == 0;
  if (listed.from_record || is_of_ended_record || (live_.id == id && (is_uncertain || listed.id != id))) return;
  place_ = index;
  // The program's own channels never leave it, and may be put in another order.
  live_ = listed.id == id && !listed.own ? listed.Ref() : dataport::ChannelRef{.id = id};
}

void AwaitedChannel::NoteTwins(const ChannelList& channels) {
  const ChannelInfo& listed = channels[channels.Locate(live_).value_or(-1)];
  if (live_.number != 0 && listed.number == live_.number) live_.newest = listed.newest;
}

void AwaitedChannel::Choose(int index, const ChannelList& shown) {
  index_ = index;
  const ChannelInfo& chosen = shown[index];
  is_played_ = chosen.from_record;
  const bool is_uncertain = live_.number == 0 && live_.id == chosen.id;
  if (chosen.from_record || is_uncertain) return;
  if (live_ == chosen.Ref()) {
    live_.id = chosen.id;  // The block names it as it was shown.
    return;
  }
  place_ = index;
  live_ = chosen.is_demonstration ? dataport::ChannelRef() : chosen.Ref();
}

void AwaitedChannel::Take(int index, std::int32_t id) {
  if (id == live_.id) return;
  index_ = place_ = index;
  // Blocks of earlier versions may name a record's channel.
  live_ = {.id = id == index ? kUnknownChannelId : id};
}

void AwaitedChannel::Name(std::int32_t& index, std::int32_t& id, const ChannelList& channels) const {
  if (channels[index].is_demonstration) id = kUnknownChannelId;
  if (live_.id == kUnknownChannelId || (live_.number != 0 && channels[index].number == live_.number)) return;
  index = place_;
  id = live_.id;
}

}  // namespace qelora::frame
