#pragma once

#include <chrono>
#include <ctime>

namespace qelora::server {

/// A clock that all processes share and that never steps. It runs on while the computer sleeps, as channel time must.
inline double UptimeSeconds() {
  timespec now{};
  ::clock_gettime(CLOCK_BOOTTIME, &now);
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}

/// The same at a recent moment of the steady clock, which stands while the computer sleeps.
inline double UptimeAt(std::chrono::steady_clock::time_point moment) {
  const std::chrono::duration<double> ago = std::chrono::steady_clock::now() - moment;
  return UptimeSeconds() - ago.count();
}

}  // namespace qelora::server
