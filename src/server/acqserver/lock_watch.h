#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <thread>

#include "server/acqserver/server_block.h"

namespace qelora::acqserver {

/// Journals the name of a program that keeps one of the ledger's locks for five seconds, as one does that was stopped
/// inside a call. It has a thread of its own, since either of the server's others may be waiting for that lock.
class LockWatch {
 public:
  LockWatch(const SharedState& state, std::uint32_t server_window);

 private:
  struct Hold {
    int thread = 0;
    std::chrono::steady_clock::time_point since;
    bool is_reported = false;
  };

  void Run(const std::stop_token& stop);
  /// Whether a client has kept the lock for too long.
  static bool Look(const platform::RobustMutex& mutex, Hold& hold);

  ClientLedger& ledger_;
  const std::uint32_t server_window_;
  Hold tables_;
  std::array<Hold, kClientSlots> slots_;
  std::jthread thread_;
};

}  // namespace qelora::acqserver
