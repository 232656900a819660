#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

#include "server/acqserver/devices/module.h"
#include "server/acqserver/source_seconds.h"
#include "server/acqserver/time_base.h"

namespace qelora::acqserver {

/// Whether it has a receiver or a PTP clock, and the time from it.
bool HasSource(const qxadc::DeviceInfoBlock& block);

/// Asks a module for the time of its source, on a thread of its own: an answer may take long.
class SourceWatcher {
 public:
  SourceWatcher();

  /// From now on that one is asked, or none. It may lose its source for a while, and have it back at another time.
  void Watch(const std::optional<DeviceAddress>& module);
  /// Does so, and asks it now.
  void AskAtOnce(const DeviceAddress& module);

  /// What was heard since the last call, if anything.
  std::optional<SourceNews> TakeNews();

 private:
  void AskInTurn(const std::stop_token& stop);
  void Ask(std::unique_lock<std::mutex>& lock, const DeviceAddress& module);

  std::mutex mutex_;
  std::condition_variable_any wake_;
  std::optional<DeviceAddress> module_;
  std::optional<DeviceAddress> heard_module_;  ///< Whose seconds these are.
  SourceSeconds seconds_;
  SourceNews taken_ = {};
  bool is_heard_ = false;
  std::jthread thread_;
};

}  // namespace qelora::acqserver
