#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

namespace qelora::platform {

/// A thread that does the jobs it is given, one after the other. Those still waiting are done before it ends.
class JobThread {
 public:
  void Add(std::function<void()> job);
  /// Returns when no job waits or runs.
  void WaitUntilDone();

 private:
  void Work(const std::stop_token& stop);

  std::mutex mutex_;
  std::condition_variable_any changed_;
  /// The first may be running.
  std::deque<std::function<void()>> jobs_;
  std::jthread thread_{[this](const std::stop_token& stop) { Work(stop); }};
};

}  // namespace qelora::platform
