#include "simulator/pacing.h"

namespace qelora::simulator {

using std::chrono::nanoseconds;

Instant Instant::Now() {
  return {std::chrono::steady_clock::now().time_since_epoch(), std::chrono::system_clock::now().time_since_epoch()};
}

Ticks TicksAt(nanoseconds since_1970) {
  constexpr std::chrono::seconds k1601To1970{11'644'473'600};
  return std::chrono::floor<Ticks>(since_1970) + k1601To1970;
}

nanoseconds StartDelay(Ticks start_time, nanoseconds since_1970) {
  constexpr std::chrono::seconds kLongestStartDelay{60};
  const Ticks now = TicksAt(since_1970);
  return start_time > now && start_time - now <= kLongestStartDelay ? start_time - now : Ticks::zero();
}

nanoseconds TimeAtSpeed(double speed, nanoseconds elapsed) {
  return elapsed + std::chrono::round<nanoseconds>(elapsed * (speed - 1));
}

std::int64_t WholeSeconds(nanoseconds time) {
  return std::chrono::floor<std::chrono::seconds>(time).count();
}

std::int64_t FramesIn(nanoseconds time, double rate_hz) {
  return static_cast<std::int64_t>(1.0L * time.count() * rate_hz / std::nano::den);
}

std::vector<int> SetBits(std::uint32_t mask) {
  std::vector<int> bits;
  for (int bit = 0; mask != 0; ++bit, mask >>= 1) {
    if (mask & 1) bits.push_back(bit);
  }
  return bits;
}

}  // namespace qelora::simulator
