// Part of the platform layer in the preset "tsan".
//
// The sanitizer does not see pthread_mutex_clocklock, which is how a lock is tried for a while. It would report each
// unlocking after it, and whatever the lock protects. The function that stands in here it sees.

#include <pthread.h>

#include <ctime>

namespace {

timespec Now(clockid_t clock) {
  timespec now{};
  clock_gettime(clock, &now);
  return now;
}

}  // namespace

extern "C" int pthread_mutex_clocklock(pthread_mutex_t* mutex, clockid_t clock, const timespec* end) noexcept {
  constexpr long kSecondNs = 1'000'000'000;
  const timespec by_clock = Now(clock);
  const timespec by_calendar = Now(CLOCK_REALTIME);
  timespec deadline{.tv_sec = end->tv_sec - by_clock.tv_sec + by_calendar.tv_sec,
                    .tv_nsec = end->tv_nsec - by_clock.tv_nsec + by_calendar.tv_nsec};
  for (; deadline.tv_nsec < 0; --deadline.tv_sec) deadline.tv_nsec += kSecondNs;
  for (; deadline.tv_nsec >= kSecondNs; ++deadline.tv_sec) deadline.tv_nsec -= kSecondNs;
  return pthread_mutex_timedlock(mutex, &deadline);
}
