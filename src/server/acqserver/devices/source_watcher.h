#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

#include "server/acqserver/devices/module.h"
#include "server/acqserver/source_seconds.h"

namespace qelora::acqserver {

/// Whether it has a receiver or a PTP clock, and the time from it.
bool HasSource(const qxadc::DeviceInfoBlock& block);

/// Asks a module for the time of its source, on a thread of its own: an answer may take long.
class SourceWatcher {
 public:
  SourceWatcher();

  /// From now on that one is asked, or none.
  void Watch(const std::optional<DeviceAddress>& module);

  /// How much the source has gained on the steady clock since the last call; empty when nothing was heard of it.
  std::optional<double> TakeGain();

 private:
  void Ask(const std::stop_token& stop);

  std::mutex mutex_;
  std::condition_variable_any wake_;
  std::optional<DeviceAddress> module_;
  SourceSeconds seconds_;
  double taken_s_ = 0;
  bool is_heard_ = false;
  std::jthread thread_;
};

}  // namespace qelora::acqserver
