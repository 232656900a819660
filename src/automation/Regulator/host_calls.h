#pragma once

#include <atomic>
#include <functional>
#include <utility>

#include "platform/job_thread.h"

namespace qelora::regulator {

/// A thread for calls to the modules' host. One that stands still leaves each of them without an answer for 20 s, and
/// neither a pass nor the window waits for that.
class HostCalls {
 public:
  ~HostCalls() { Finish(); }

  void Add(std::function<void()> call) { thread_.Add(std::move(call)); }
  /// Waits for the calls that have been added. What is repeated until the host answers is then tried once more at most.
  void Finish() {
    is_ending_ = true;
    thread_.WaitUntilDone();
  }
  bool IsEnding() const { return is_ending_; }

 private:
  std::atomic<bool> is_ending_ = false;
  platform::JobThread thread_;
};

}  // namespace qelora::regulator
