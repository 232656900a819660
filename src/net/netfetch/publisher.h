#pragma once

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "net/netfetch/feed.h"
#include "net/netfetch/virtual_channels.h"
#include "server/dataport/dataport.h"

namespace qelora::netfetch {

/// Makes the channels of all feeds virtual channels of the local server, and writes their samples, on a thread of its
/// own. Make it on a thread with an event loop; any thread may call it.
class Publisher {
 public:
  /// `feeds` gives them in the order of their channels. Starts the server when none runs.
  Publisher(std::uint32_t host_window, std::function<std::vector<std::shared_ptr<Feed>>()> feeds);

  /// Soon the channels are those of the feeds.
  void RebuildVirtualChannels() { wants_rebuild_ = true; }
  /// The same after a failed write, but at most once a second.
  void RequestRepair() { wants_repair_ = true; }
  /// Soon the channels of a feed that is cut off say so.
  void ShowStatuses() { wants_statuses_ = true; }

  /// The whole seconds by which a server that started then is ahead of the local one. Empty while the local server
  /// plays a record, or has no time.
  std::optional<double> ShiftFrom(const net::TimeStamp& server_start) const;

  /// Call it every second. False when the server is gone.
  bool KeepAlive();

 private:
  void Work(const std::stop_token& stop);
  bool IsInFileMode() const { return service_.IsFileGPS() != 0; }
  void Rebuild(bool in_file_mode);
  FedChannels Admit(const std::vector<std::shared_ptr<Feed>>& feeds) const;
  int CountRoom() const;

  const std::function<std::vector<std::shared_ptr<Feed>>()> feeds_;
  dataport::CDataportCtrl service_;
  dataport::CDataportCtrl publishing_;
  VirtualChannels channels_{publishing_};
  double time_zero_s_ = 0;  ///< As the feeds were told it.

  std::atomic<bool> wants_rebuild_ = false;
  std::atomic<bool> wants_repair_ = false;
  std::atomic<bool> wants_statuses_ = false;
  std::jthread thread_;
};

}  // namespace qelora::netfetch
