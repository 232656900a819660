#pragma once

#include <chrono>
#include <optional>

#include "qxadc/card_command.h"
#include "qxadc/device_info.h"
#include "simulator/time_keys.h"

namespace qelora::simulator {

/// The PTP clock of a module. It runs with the computer's, whose time since 1970 the owner passes.
class PtpClock {
 public:
  explicit PtpClock(const PtpSpec& spec) : spec_(spec) {}

  /// A time that a command has set holds until the role, the state or the offset is edited.
  void Change(const PtpSpec& spec);

  std::chrono::nanoseconds Time(std::chrono::nanoseconds computer_time) const;
  /// Writes the clock, its offset, the role and whether the clock is synchronised.
  void Describe(std::chrono::nanoseconds computer_time, qxadc::DeviceInfoBlock& block) const;
  /// Empty for a command that is not the clock's. Only a master's time can be set.
  std::optional<qxadc::CardCommand> Answer(const qxadc::CardCommand& command, std::chrono::nanoseconds computer_time);

 private:
  PtpSpec spec_;
  std::optional<std::chrono::seconds> set_offset_;
};

}  // namespace qelora::simulator
