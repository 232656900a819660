#pragma once

#include <cstdint>
#include <vector>

#include "automation/common/block_clock.h"
#include "frame/channel_list.h"
#include "server/dataport/channel_cursor.h"

namespace qelora::automation {

enum class Reading {
  kRead,     ///< perhaps with NaN where the channel has a gap
  kNotYet,   ///< ask again later
  kRefused,  ///< the block is lost
};

/// A channel that a worker reads, as it was when the settings were applied. The server's list changes before the event
/// comes that tells of it, so the worker must not trust an index.
struct Source {
  static Source Of(const frame::ChannelList& channels, int channel) {
    return {channel, channels[channel].Ref(), channels[channel].rate_hz};
  }

  /// Moves `channel` to where the chosen one now stands. False while it is not listed, or has another rate.
  bool Follow(dataport::CDataportCtrl& port);
  bool HasReached(dataport::CDataportCtrl& port, double time_s) const;

  /// The samples in the clock's block, but no more than one read delivers.
  int Count(const BlockClock& clock) const;
  /// The `count` samples that end at that time, which must be at least one.
  Reading Read(dataport::CDataportCtrl& port, double end_s, int count, std::vector<float>& samples) const;

  int channel = 0;
  dataport::ChannelRef ref;
  float rate_hz = 0;
};

}  // namespace qelora::automation
