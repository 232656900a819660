#pragma once

#include <chrono>
#include <stop_token>
#include <thread>

#include "platform/clock.h"

namespace qelora::platform {

/// Sleeps until `condition` holds. False when the time ran out first.
template <typename Condition>
bool PollUntil(Condition condition, std::chrono::milliseconds timeout,
               std::chrono::milliseconds step = std::chrono::milliseconds(1)) {
  const auto deadline = std::chrono::steady_clock::now() + timeout;
  while (!condition()) {
    if (std::chrono::steady_clock::now() >= deadline) return false;
    std::this_thread::sleep_for(step);
  }
  return true;
}

/// Sleeps for `duration`, or until a stop is requested: then it returns false.
inline bool SleepUnlessStopped(std::chrono::milliseconds duration, const std::stop_token& stop) {
  return SystemClock().SleepFor(duration, stop);
}

}  // namespace qelora::platform
