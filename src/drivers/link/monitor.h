#pragma once

#include <mutex>
#include <stop_token>
#include <utility>

#include "platform/clock.h"

namespace qelora::drivers::link {

/// State that threads share, and wait on by a clock that a test may hurry.
template <typename State>
class Monitor {
 public:
  explicit Monitor(const platform::Clock& clock) : clock_(clock) {}

  /// Calls `use` with the state, under its lock.
  template <typename Use>
  auto With(Use use) const {
    const std::scoped_lock lock(mutex_);
    return use(state_);
  }

  /// The same for a change that somebody may be waiting for.
  template <typename Use>
  auto Change(Use use) {
    const std::scoped_lock lock(mutex_);
    std::exchange(changed_, std::stop_source()).request_stop();
    return use(state_);
  }

  /// Stopped by the next `Change`.
  std::stop_token NextChange() const {
    const std::scoped_lock lock(mutex_);
    return changed_.get_token();
  }

  /// Calls `condition` under the lock, now and after each change, until it holds. False when the deadline came first.
  template <typename Condition>
  bool Await(Condition condition, platform::Clock::SteadyTime deadline) const {
    std::unique_lock lock(mutex_);
    while (!condition(state_)) {
      if (clock_.Now() >= deadline) return false;
      const std::stop_token changed = changed_.get_token();
      lock.unlock();
      clock_.SleepUntil(deadline, changed);
      lock.lock();
    }
    return true;
  }

 private:
  const platform::Clock& clock_;
  mutable std::mutex mutex_;
  mutable State state_{};
  std::stop_source changed_;
};

}  // namespace qelora::drivers::link
