#include "platform/processor_load.h"

#include <chrono>
#include <fstream>
#include <string>

namespace qelora::platform {
namespace {

constexpr std::chrono::milliseconds kShortestInterval{250};

}  // namespace

int ProcessorLoad::Percent() {
  if (!next_measurement_.hasExpired()) return percent_;
  next_measurement_.setRemainingTime(kShortestInterval);

  std::ifstream counters("/proc/stat");
  std::string name;
  std::int64_t user, nice, system, idle, io_wait, interrupts, soft_interrupts;
  if (!(counters >> name >> user >> nice >> system >> idle >> io_wait >> interrupts >> soft_interrupts)) return 0;
  idle += io_wait;
  const std::int64_t total = user + nice + system + idle + interrupts + soft_interrupts;
  if (const std::int64_t elapsed = total - total_ticks_; elapsed > 0) {
    percent_ = static_cast<int>(((elapsed - (idle - idle_ticks_)) * 100 + elapsed / 2) / elapsed);
    total_ticks_ = total;
    idle_ticks_ = idle;
  }
  return percent_;
}

}  // namespace qelora::platform
