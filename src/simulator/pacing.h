#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

/// What both kinds of simulated module need to run their converters in real time.
namespace qelora::simulator {

/// A reading of the computer's two clocks.
struct Instant {
  static Instant Now();

  std::chrono::nanoseconds monotonic;
  std::chrono::nanoseconds since_1970;
};

/// The unit of the start time, which counts from 1601.
using Ticks = std::chrono::duration<std::uint64_t, std::ratio<1, 10'000'000>>;
Ticks TicksAt(std::chrono::nanoseconds since_1970);

/// How long to wait for a start time. One that has passed, or is far off, starts at once.
std::chrono::nanoseconds StartDelay(Ticks start_time, std::chrono::nanoseconds since_1970);

/// What passes by a clock that runs at `speed` while `elapsed` passes by the computer's.
std::chrono::nanoseconds TimeAtSpeed(double speed, std::chrono::nanoseconds elapsed);

std::int64_t WholeSeconds(std::chrono::nanoseconds time);
std::int64_t FramesIn(std::chrono::nanoseconds time, double rate_hz);

/// The channels of a mask, in the order of a frame.
std::vector<int> SetBits(std::uint32_t mask);

}  // namespace qelora::simulator
