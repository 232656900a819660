#include "frame/absent_channels.h"

#include <algorithm>
#include <cstring>

namespace qelora::frame {
namespace {

std::int32_t ReadId(std::span<const std::byte> settings, std::size_t offset) {
  std::int32_t id;
  std::memcpy(&id, &settings[offset], sizeof id);
  return id;
}

}  // namespace

bool AbsentChannels::Restore(std::span<std::byte> in_use, std::span<std::byte> wanted, const ChannelList& channels) {
  return std::erase_if(absent_, [&](const Absent& absent) {
           if (ReadId(in_use, absent.offset) != absent.stand_in || !channels.Find(absent.chosen)) return false;
           for (std::span<std::byte> block : {in_use, wanted}) {
             std::memcpy(&block[absent.offset], &absent.chosen, sizeof absent.chosen);
           }
           return true;
         }) > 0;
}

void AbsentChannels::Note(std::span<const std::byte> asked, std::span<const std::byte> valid,
                          const ChannelList& channels) {
  std::erase_if(absent_, [&](const Absent& absent) {
    const std::int32_t id = ReadId(asked, absent.offset);
    // A dialog that has been open since before may still name the chosen channel.
    return id != absent.stand_in && (id != absent.chosen || channels.Find(id));
  });
  for (std::size_t offset = 0; offset + sizeof(std::int32_t) <= valid.size(); offset += sizeof(std::int32_t)) {
    const std::int32_t before = ReadId(asked, offset);
    const std::int32_t now = ReadId(valid, offset);
    if (before == now) continue;
    const auto known = std::ranges::find(absent_, offset, &Absent::offset);
    if (channels.Find(before)) {
      // Another choice, since the channel is there.
      if (known != absent_.end()) absent_.erase(known);
    } else if (known != absent_.end()) {
      known->stand_in = now;
    } else if (std::ranges::count(listed_, before) > 0) {
      absent_.push_back({offset, before, now});
    }
  }

  listed_.clear();
  for (int i = 0; i < channels.Count(); ++i) {
    // A record's channels are known by their places only, which say nothing of a sensor.
    if (channels[i].id != i) listed_.push_back(channels[i].id);
  }
}

void AbsentChannels::NameChosen(std::span<std::byte> settings) const {
  for (const Absent& absent : absent_) {
    if (ReadId(settings, absent.offset) != absent.stand_in) continue;
    std::memcpy(&settings[absent.offset], &absent.chosen, sizeof absent.chosen);
  }
}

}  // namespace qelora::frame
