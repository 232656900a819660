#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <span>
#include <thread>

#include "server/acqserver/devices/module.h"

namespace qelora::acqserver {

/// Asks modules with switches of their own for their state, on a thread of its own: an answer may take long. What has
/// changed shows in their next read.
class SensorWatcher {
 public:
  SensorWatcher();

  /// From now on those of type 12 among these are asked, and no others.
  void Watch(std::span<const Module> modules);

 private:
  using Clock = std::chrono::steady_clock;

  void Ask(const std::stop_token& stop);

  std::mutex mutex_;
  std::condition_variable_any wake_;
  std::map<DeviceAddress, Clock::time_point> next_questions_;
  std::jthread thread_;
};

}  // namespace qelora::acqserver
