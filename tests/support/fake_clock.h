#pragma once

#include <condition_variable>
#include <mutex>
#include <set>

#include "platform/clock.h"

namespace qelora::test {

/// A clock that stands still until the test advances it.
class FakeClock : public platform::Clock {
 public:
  /// By default it shows 2024-03-05 12:00:00 UTC.
  explicit FakeClock(WallTime wall = WallTime(std::chrono::seconds(1'709'640'000))) : wall_(wall) {}

  SteadyTime Now() const override {
    const std::lock_guard lock(mutex_);
    return now_;
  }

  WallTime WallNow() const override {
    const std::lock_guard lock(mutex_);
    return wall_;
  }

  bool SleepUntil(SteadyTime moment, const std::stop_token& stop = {}) const override {
    std::unique_lock lock(mutex_);
    const auto own = awaited_.insert(moment);
    advanced_.wait(lock, stop, [&] { return now_ >= moment; });
    awaited_.erase(own);
    return !stop.stop_requested();
  }

  /// Moves both times on, and wakes the threads whose moment has come.
  void Advance(Duration duration) {
    const std::lock_guard lock(mutex_);
    now_ += duration;
    wall_ += duration;
    advanced_.notify_all();
  }

  /// Steps the wall time alone.
  void SetWall(WallTime wall) {
    const std::lock_guard lock(mutex_);
    wall_ = wall;
  }

  /// How many threads wait for a moment that is still ahead: a test waits for them before it advances.
  int Sleepers() const {
    const std::lock_guard lock(mutex_);
    return static_cast<int>(std::distance(awaited_.upper_bound(now_), awaited_.end()));
  }

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable_any advanced_;
  mutable std::multiset<SteadyTime> awaited_;
  SteadyTime now_{std::chrono::hours(1)};
  WallTime wall_;
};

}  // namespace qelora::test
