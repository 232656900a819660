#pragma once

#include <cstdint>

#include "qxadc/card_command.h"
#include "qxadc/device_info.h"
#include "simulator/rig.h"

namespace qelora::simulator {

/// The block of a module that has just been plugged in: all inputs and the first output enabled, all gains 1.
qxadc::DeviceInfoBlock InitialBlock(const Hardware& hardware);

/// Answers a module's raw commands and keeps its calendar clock. Times are seconds since 1970.
class Firmware {
 public:
  explicit Firmware(const Hardware& hardware);

  std::int64_t ClockTime(std::int64_t computer_time_s) const { return computer_time_s + clock_offset_s_; }
  qxadc::CardCommand Answer(const qxadc::CardCommand& command, std::int64_t computer_time_s);

 private:
  const Hardware hardware_;
  std::int64_t clock_offset_s_;
};

}  // namespace qelora::simulator
