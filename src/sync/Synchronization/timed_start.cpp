#include "sync/Synchronization/timed_start.h"

#include <utility>

namespace qelora::synchronization {

void TimedStart::SetRequest(bool requested, int advance_s) {
  requested_ = requested;
  armed_ &= requested;
  if (std::exchange(advance_s_, advance_s) != advance_s) port_.advanceGPS(advance_s);
}

void TimedStart::Arm(std::int64_t module_time_s) {
  armed_ = true;
  port_.enaGPSync(0);
  port_.SetStartUTCTime(module_time_s + advance_s_);
}

}  // namespace qelora::synchronization
