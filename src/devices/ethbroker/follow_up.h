#pragma once

#include <atomic>
#include <thread>

namespace qelora::ethbroker {

/// Runs the programs that an installation may hold for newly connected modules, one after the other.
class FollowUp {
 public:
  /// From any thread. Requests that come close together share a run.
  void Request() { is_requested_ = true; }

 private:
  void Work(const std::stop_token& stop);

  std::atomic<bool> is_requested_ = false;
  std::jthread thread_{[this](const std::stop_token& stop) { Work(stop); }};
};

}  // namespace qelora::ethbroker
