#pragma once

#include <ctime>

namespace qelora::server {

/// A clock that all processes share and that never steps. It runs on while the computer sleeps, as channel time must.
inline double UptimeSeconds() {
  timespec now{};
  ::clock_gettime(CLOCK_BOOTTIME, &now);
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}

}  // namespace qelora::server
