#pragma once

#include <functional>
#include <mutex>
#include <stop_token>
#include <vector>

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
    const Bell bell(*this);
    return use(state_);
  }

  /// Somebody who waits for a condition. Whoever makes a change tests it, under the lock, so that only those wake whose
  /// time has come: a file's blocks change the state thousands of times a second.
  class Waiter {
   public:
    Waiter(const Monitor& monitor, std::function<bool(State&)> condition)
        : monitor_(monitor), condition_(std::move(condition)) {
      const std::scoped_lock lock(monitor_.mutex_);
      Test();
      monitor_.waiters_.push_back(this);
    }
    ~Waiter() {
      const std::scoped_lock lock(monitor_.mutex_);
      std::erase(monitor_.waiters_, this);
    }
    Waiter(const Waiter&) = delete;
    Waiter& operator=(const Waiter&) = delete;

    /// Stopped once the condition has held.
    std::stop_token Token() const { return over_.get_token(); }

   private:
    friend Monitor;

    bool Test() {
      if (!over_.stop_requested() && condition_(monitor_.state_)) over_.request_stop();
      return over_.stop_requested();
    }

    const Monitor& monitor_;
    const std::function<bool(State&)> condition_;
    std::stop_source over_;
  };

  /// Until the condition holds, which it is not asked again after that. False when the deadline came first.
  template <typename Condition>
  bool Await(Condition condition, platform::Clock::SteadyTime deadline) const {
    Waiter waiter(*this, std::ref(condition));
    if (!waiter.over_.stop_requested()) clock_.SleepUntil(deadline, waiter.Token());
    const std::scoped_lock lock(mutex_);
    return waiter.Test();
  }

 private:
  /// Rings at the end of a change.
  struct Bell {
    ~Bell() {
      for (Waiter* const waiter : monitor.waiters_) waiter->Test();
    }
    const Monitor& monitor;
  };

  const platform::Clock& clock_;
  mutable std::mutex mutex_;
  mutable State state_{};
  mutable std::vector<Waiter*> waiters_;
};

}  // namespace qelora::drivers::link
