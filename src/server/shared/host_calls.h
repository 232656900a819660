#pragma once

#include <atomic>
#include <functional>
#include <utility>

#include "platform/job_thread.h"
#include "qxadc/client.h"

namespace qelora::server {

/// A thread for calls to the modules' host. One that stands still leaves each of them without an answer for 20 s, and
/// neither a measurement nor the window waits for that. It is for outputs that are off after every end of the program.
class HostCalls {
 public:
  HostCalls() { qxadc::client::LeaveNothingOn(); }
  ~HostCalls() { Finish(); }

  void Add(std::function<void()> call) { thread_.Add(std::move(call)); }
  /// From within a call: repeats one that returns a `qxadc::Status` until the host answers, and returns that answer.
  /// The "off" of an output would be lost otherwise.
  template <typename Call>
  int Repeat(Call call) const {
    int status = call();
    while (status == qxadc::kTimeOut && !is_ending_) status = call();
    return status;
  }
  /// Waits for the calls that have been added. What is repeated is then tried once more at most.
  void Finish() {
    is_ending_ = true;
    thread_.WaitUntilDone();
  }

 private:
  std::atomic<bool> is_ending_ = false;
  platform::JobThread thread_;
};

}  // namespace qelora::server
