#pragma once

#include <latch>
#include <mutex>
#include <thread>

#include "platform/robust_mutex.h"

namespace qelora::test {

/// Holds a lock as a client does that was stopped inside a call.
class StoppedHolder {
 public:
  explicit StoppedHolder(platform::RobustMutex& mutex)
      : thread_([this, &mutex] {
          const std::scoped_lock lock(mutex);
          holds_.count_down();
          goes_on_.wait();
        }) {
    holds_.wait();
  }
  ~StoppedHolder() { goes_on_.count_down(); }

 private:
  std::latch holds_{1};
  std::latch goes_on_{1};
  std::jthread thread_;
};

}  // namespace qelora::test
