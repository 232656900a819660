#pragma once

#include <chrono>
#include <stop_token>

namespace qelora::platform {

/// The passing of time, for code whose time-outs a test must be able to hurry. Any thread may use it.
class Clock {
 public:
  using Duration = std::chrono::steady_clock::duration;
  using SteadyTime = std::chrono::steady_clock::time_point;
  using WallTime = std::chrono::system_clock::time_point;

  virtual ~Clock() = default;

  /// For durations: it never steps.
  virtual SteadyTime Now() const = 0;
  /// For labels only: it may step either way.
  virtual WallTime WallNow() const = 0;

  /// Waits for that moment, or until a stop is requested: then it returns false.
  virtual bool SleepUntil(SteadyTime moment, const std::stop_token& stop = {}) const = 0;
  bool SleepFor(Duration duration, const std::stop_token& stop = {}) const {
    return SleepUntil(Now() + duration, stop);
  }
};

/// The computer's own. Its steady time stands still while the computer sleeps.
Clock& SystemClock();

/// The same with a steady time that goes on meanwhile, for whoever must notice that it has slept. It is another time
/// than that of `SystemClock`.
Clock& ClockThroughSleep();

}  // namespace qelora::platform
