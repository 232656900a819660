#pragma once

#include <QDeadlineTimer>
#include <cstdint>

namespace qelora::platform {

/// How busy the machine's processors are.
class ProcessorLoad {
 public:
  /// 0 to 100, over the time between the last two measurements. Cheap to ask often: it measures at most four times a
  /// second. 0 where the system does not tell.
  int Percent();

 private:
  QDeadlineTimer next_measurement_;
  std::int64_t total_ticks_ = 0;
  std::int64_t idle_ticks_ = 0;
  int percent_ = 0;
};

}  // namespace qelora::platform
