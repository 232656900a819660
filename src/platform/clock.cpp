#include "platform/clock.h"

#include <condition_variable>
#include <ctime>
#include <mutex>

namespace qelora::platform {
namespace {

class ComputerClock : public Clock {
 public:
  SteadyTime Now() const override { return std::chrono::steady_clock::now(); }
  WallTime WallNow() const override { return std::chrono::system_clock::now(); }

  bool SleepUntil(SteadyTime moment, const std::stop_token& stop) const override {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    return !std::condition_variable_any().wait_until(lock, stop, moment, [&] { return stop.stop_requested(); });
  }
};

class SleepCountingClock : public ComputerClock {
 public:
  SteadyTime Now() const override {
    timespec since_boot;
    ::clock_gettime(CLOCK_BOOTTIME, &since_boot);
    return SteadyTime(std::chrono::seconds(since_boot.tv_sec) + std::chrono::nanoseconds(since_boot.tv_nsec));
  }

  bool SleepUntil(SteadyTime moment, const std::stop_token& stop) const override {
    return ComputerClock::SleepUntil(ComputerClock::Now() + (moment - Now()), stop);
  }
};

}  // namespace

Clock& SystemClock() {
  static Clock& clock = *new ComputerClock;  // Never destroyed: threads may still wait while the program exits.
  return clock;
}

Clock& ClockThroughSleep() {
  static Clock& clock = *new SleepCountingClock;
  return clock;
}

}  // namespace qelora::platform
