#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "frame/channel_list.h"

namespace qelora::frame {

/// The channels that a program was on when a record or an unplugged module took them from the list, and those that
/// stand in for them in its settings. It finds them in any settings block by the identities stored there.
class AbsentChannels {
 public:
  /// Names the chosen channels in both blocks again that are back and whose stand-ins are still `in_use`. False when
  /// there are none.
  bool Restore(std::span<std::byte> in_use, std::span<std::byte> wanted, const ChannelList& channels);
  /// To be told of every change of the settings: as they were asked for, and as `channels` let them be.
  void Note(std::span<const std::byte> asked, std::span<const std::byte> valid, const ChannelList& channels);
  /// Names the chosen channels in a block that is to be stored, since they may be back when it is read.
  void NameChosen(std::span<std::byte> settings) const;

 private:
  struct Absent {
    std::size_t offset;
    std::int32_t chosen;
    std::int32_t stand_in;
  };

  std::vector<Absent> absent_;
  std::vector<std::int32_t> listed_;
};

}  // namespace qelora::frame
