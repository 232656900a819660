#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "server/acqserver/devices/module.h"

namespace qelora::acqserver {

/// Looks, on a thread of its own, for modules that were plugged in and for network modules that came or went. The loss
/// of a module in use shows sooner, in its reads.
class DeviceWatcher {
 public:
  DeviceWatcher();

  /// A device-change notice came.
  void LookForNewDevices();

  /// The watcher rests from `BeginScan` until it is told the modules that were found, which are then not news.
  void BeginScan();
  void SetKnown(const Modules& modules);

  /// Whether the devices should be scanned again. `BeginScan` takes the request.
  bool WantsRescan() const { return rescan_requested_; }

 private:
  struct LinkCounts {
    int ready = 0;
    int lost = 0;

    bool operator==(const LinkCounts&) const = default;
  };

  static LinkCounts CountLinks();
  void Watch(const std::stop_token& stop);

  std::mutex mutex_;
  std::condition_variable_any wake_;
  bool notice_came_ = false;
  std::optional<std::vector<DeviceAddress>> known_;
  LinkCounts links_;  ///< As they were before the last scan.
  std::atomic<bool> rescan_requested_ = false;
  std::jthread thread_;
};

}  // namespace qelora::acqserver
