#pragma once

#include <cstdint>
#include <optional>

#include "net/common/messages.h"
#include "server/dataport/channel_cursor.h"

namespace qelora::netpublish {

/// A channel as one connection last described it, and how far it has been sent.
struct SentChannel {
  struct Progress {
    std::int64_t next_sample = 0;
    bool follows_gap = false;
    std::int64_t last_look_sample = 0;  ///< How far the channel was then.
    std::int64_t last_look_ms = 0;      ///< On the connection's clock.
  };

  /// Empty when the list has no such channel.
  static std::optional<SentChannel> At(dataport::CDataportCtrl& port, int index);

  /// Follows it when the list has shifted. False when it is gone, or until it is described anew: at another rate, or a
  /// program's under another name, which has turned to another signal.
  bool Follow(const dataport::CDataportCtrl& port) {
    return cursor.FollowItself() && cursor.RateHz() == description.rate_hz &&
           (!server::IsPublished(dataport::ChannelKind{status.status}) ||
            port.Commentary(cursor.index()) == description.name);
  }
  bool IsSameAs(const SentChannel& other) const {
    return cursor.ref() == other.cursor.ref() && description.rate_hz == other.description.rate_hz;
  }

  net::ChannelDescription description;
  net::ChannelStatus status;
  dataport::ChannelCursor cursor;
  Progress progress = {};
};

/// How many of the waiting samples go into the next block. Only one that follows a gap is of the greatest size, by
/// which receivers know of the gap.
constexpr int NextBlockSize(std::int64_t waiting, bool follows_gap) {
  return static_cast<int>(std::min<std::int64_t>(waiting, follows_gap ? net::kMostSamples : net::kMostSamples - 1));
}

}  // namespace qelora::netpublish
