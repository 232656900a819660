#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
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

  /// The modules that are not news.
  void SetKnown(const Modules& modules);

  /// Whether the devices should be scanned again; asking takes the request.
  bool TakeRescanRequest() { return rescan_requested_.exchange(false); }

 private:
  void Watch(const std::stop_token& stop);

  std::mutex mutex_;
  std::condition_variable_any wake_;
  bool notice_came_ = false;
  std::vector<DeviceAddress> known_;
  std::atomic<bool> rescan_requested_ = false;
  std::jthread thread_;
};

}  // namespace qelora::acqserver
