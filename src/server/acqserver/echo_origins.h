#pragma once

#include <cstdint>
#include <map>

#include "server/acqserver/rings/channel_table.h"

namespace qelora::acqserver {

/// Sees to it that an echo's origin differs after every restart, as that is how a writer learns that its queue was
/// dropped. Mostly time does that, but not when time zero moves, the clock steps back, or the pause is shorter than a
/// sample.
class EchoOrigins {
 public:
  /// When the modules have stopped.
  void Remember(const ChannelTable& table);
  /// When the echoes have been cleared and given their time.
  void MoveRepeated(const ChannelTable& table) const;

 private:
  /// The origins that an echo has shown for one start time, in samples.
  struct Shown {
    std::int64_t earliest;
    std::int64_t latest;
  };

  std::map<std::int32_t, Shown> by_channel_id_;
};

}  // namespace qelora::acqserver
