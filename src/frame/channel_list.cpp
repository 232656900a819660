#include "frame/channel_list.h"

#include <algorithm>

#include "server/dataport/dataport.h"
#include "server/shared/same_level.h"
#include "server/shared/server_info.h"

namespace qelora::frame {

ChannelScale ChannelScale::Of(const dataport::CDataportCtrl& port, int index) {
  return {port.Conversion(index), port.MaxLevel(index), -port.ShifLevel(index)};
}

bool ChannelScale::operator==(const ChannelScale& other) const {
  return unit == other.unit && server::IsSameLevel(max_level, other.max_level) &&
         server::IsSameLevel(middle, other.middle);
}

QString ChannelInfo::Title() const {
  if (HasSignal()) return name;
  return own || name.isEmpty() ? "канал отключен" : name + " (отключен)";
}

ChannelList ChannelList::Read(const dataport::CDataportCtrl& port) {
  return port.ReadList([&] {
    const bool is_demonstration = port.PointAllInfo().DemoMode != 0;
    std::vector<ChannelInfo> channels;
    const int count = port.QuanChan();
    for (int i = 0; i < count; ++i) {
      const dataport::ChannelRef ref = port.Ref(i).value_or(dataport::ChannelRef());
      channels.push_back({.id = ref.id,
                          .name = port.Commentary(i),
                          .unit = port.Conversion(i),
                          .rate_hz = port.Frequency(i),
                          .max_level = port.MaxLevel(i),
                          .min_level = port.MinLevel(i),
                          .reference = port.Reference(i),
                          .middle = -port.ShifLevel(i),
                          .number = ref.number,
                          .newest = ref.newest,
                          .is_demonstration = is_demonstration && port.Kind(i) == dataport::ChannelKind::kAdc,
                          .from_record = port.IsPlayed(i),
                          .is_result = port.Kind(i) == dataport::ChannelKind::kVirtual,
                          .is_echo = port.Kind(i) == dataport::ChannelKind::kDac,
                          .is_pulse = port.Kind(i) == dataport::ChannelKind::kPulse,
                          .is_away = port.IsAway(i),
                          .is_valueless = port.IsValueless(i)});
    }
    for (int published = 0; published < count; ++published) {
      const int index = port.IdChanVirt(published);
      if (index < 0 || index >= count) break;
      channels[index].own = true;
      channels[index].virtual_channel = published;
    }
    ChannelList list(std::move(channels));
    list.departures_ = port.Departures();
    return list;
  });
}

void ChannelList::Keep(ChannelInfo channel) {
  channel.is_away = channel.has_left = true;
  channels_.push_back(std::move(channel));
}

const ChannelInfo& ChannelList::operator[](int index) const {
  static const ChannelInfo kBlank{.is_away = true};
  return index >= 0 && index < Count() ? channels_[index] : kBlank;
}

QStringList ChannelList::Names() const {
  QStringList names;
  for (const ChannelInfo& channel : channels_) names << (channel.has_left ? channel.Title() : channel.name);
  return names;
}

std::vector<ChannelScale> ChannelList::ScalesOf(std::span<const int> channels) const {
  std::vector<ChannelScale> scales;
  for (const int channel : channels) scales.push_back((*this)[channel].Scale());
  return scales;
}

bool ChannelList::HasForeign() const {
  return !std::ranges::all_of(channels_, &ChannelInfo::own);
}

int ChannelList::CountOwn() const {
  return static_cast<int>(std::ranges::count_if(channels_, &ChannelInfo::own));
}

std::optional<int> ChannelList::FindOwn(int virtual_channel) const {
  const auto found = std::ranges::find(channels_, virtual_channel, &ChannelInfo::virtual_channel);
  if (found == channels_.end() || !found->own) return std::nullopt;
  return static_cast<int>(found - channels_.begin());
}

std::optional<int> ChannelList::Find(std::int32_t id) const {
  const auto found = std::ranges::find(channels_, id, &ChannelInfo::id);
  if (id == kUnknownChannelId || found == channels_.end()) return std::nullopt;
  return static_cast<int>(found - channels_.begin());
}

std::optional<int> ChannelList::Locate(const dataport::ChannelRef& chosen) const {
  return dataport::Locate(
      chosen, Count(), [this](int index) { return channels_[index].Ref(); }, departures_);
}

int ChannelList::StandIn(int place, bool (*is_wanted)(const ChannelInfo&)) const {
  const auto nearest = [&](auto is_fit) -> std::optional<int> {
    const auto end = channels_.begin() + std::clamp(place + 1, 0, Count());
    const auto below = std::find_if(std::make_reverse_iterator(end), channels_.rend(), is_fit);
    if (below != channels_.rend()) return static_cast<int>(channels_.rend() - below) - 1;
    const auto above = std::find_if(end, channels_.end(), is_fit);
    return above != channels_.end() ? std::optional(static_cast<int>(above - channels_.begin())) : std::nullopt;
  };
  const auto is_input = [is_wanted](const ChannelInfo& channel) {
    return !channel.own && !channel.is_result && !channel.has_left && (!is_wanted || is_wanted(channel));
  };
  std::optional<int> found = nearest([&](const ChannelInfo& channel) { return is_input(channel) && !channel.is_away; });
  if (!found) found = nearest(is_input);
  if (!found && CountOwn() == 0) found = nearest([](const ChannelInfo& channel) { return !channel.has_left; });
  return found.value_or(FindOwn(0).value_or(0));
}

void ChannelList::Resolve(std::int32_t& index) const {
  const auto is_fit = [this](int place) { return !channels_[place].own && !channels_[place].has_left; };
  index = std::clamp(index, 0, std::max(Count() - 1, 0));
  while (index > 0 && !is_fit(index)) --index;
  while (index < Count() && !is_fit(index)) ++index;
  if (index == Count()) index = 0;
}

void ChannelList::Locate(std::int32_t& index, std::int32_t& id) const {
  if ((*this)[index].id != id) index = Find(id).value_or(index);
  index = std::clamp(index, 0, std::max(Count() - 1, 0));
  if (id == kUnknownChannelId) id = (*this)[index].id;
}

}  // namespace qelora::frame
