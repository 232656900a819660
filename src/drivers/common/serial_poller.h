#pragma once

#include <deque>
#include <mutex>
#include <optional>
#include <thread>

#include "drivers/common/driver.h"

namespace qelora::drivers {

/// Fetches the bytes that a module's serial port receives, on a thread of its own, so that a reader never waits.
class SerialPoller {
 public:
  explicit SerialPoller(Driver& driver) : driver_(driver) {}

  /// Begins with an empty buffer: what the module had kept is thrown away.
  StatusWord Start();
  void Stop();
  /// Asks the module for nothing until it is let go on.
  void Pause(bool on);
  /// The number of bytes; empty unless it is started. Any thread may call this one.
  std::optional<int> Read(std::span<std::uint8_t> bytes);

 private:
  /// Takes all that the module has.
  StatusWord Fetch();

  Driver& driver_;
  std::mutex turn_;  ///< Held while the module is asked.
  bool is_paused_ = false;
  std::mutex mutex_;
  std::optional<std::deque<std::uint8_t>> received_;
  std::jthread thread_;
};

}  // namespace qelora::drivers
