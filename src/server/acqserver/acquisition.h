#pragma once

#include <optional>

#include "server/acqserver/client_upkeep.h"
#include "server/acqserver/live_source.h"
#include "server/acqserver/playback.h"

namespace qelora::acqserver {

/// The work of the server's one working thread, a cycle at a time.
class Acquisition {
 public:
  /// Opens the modules, lists their channels and starts them.
  Acquisition(const SharedState& state, const platform::NamedMapping& rings, DeviceWatcher& watcher);

  /// Sleeps for the cycle's period, serves the live or the played channels, and looks after the clients. Unless
  /// something has changed it allocates nothing.
  void Cycle();

 private:
  void FollowReaderMode();

  const SharedState& state_;
  ChannelTable table_;
  LiveSource live_;
  std::optional<Playback> playback_;
  ClientUpkeep upkeep_;
};

}  // namespace qelora::acqserver
