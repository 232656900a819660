#include "simulator/ptp_clock.h"

#include <algorithm>

namespace qelora::simulator {

void PtpClock::Change(const PtpSpec& spec) {
  if (spec.role != spec_.role || spec.synchronised != spec_.synchronised || spec.offset_s != spec_.offset_s) {
    set_offset_.reset();
  }
  spec_ = spec;
}

std::chrono::nanoseconds PtpClock::Time(std::chrono::nanoseconds computer_time) const {
  if (set_offset_) return computer_time + *set_offset_;
  return computer_time + std::chrono::round<std::chrono::nanoseconds>(std::chrono::duration<double>(spec_.offset_s));
}

void PtpClock::Describe(std::chrono::nanoseconds computer_time, qxadc::DeviceInfoBlock& block) const {
  block.device_clock_s = std::chrono::floor<std::chrono::seconds>(Time(computer_time)).count();
  block.clock_offset_ns = spec_.offset_ns;
  block.clock_synchronised = spec_.synchronised || set_offset_.has_value();
  block.ptp_role = spec_.role;
}

std::optional<qxadc::CardCommand> PtpClock::Answer(const qxadc::CardCommand& command,
                                                   std::chrono::nanoseconds computer_time) {
  if (command.code != qxadc::CommandCode::kSetDeviceTime || spec_.role != qxadc::PtpRole::kMaster) return std::nullopt;
  // The range of a rig's offsets: 48 bits of seconds would overflow a count of nanoseconds.
  constexpr std::chrono::seconds kFarthest{1'000'000'000};
  const std::chrono::seconds wanted(qxadc::ReadSetDeviceTimeCommand(command));
  set_offset_ = std::min(wanted - std::chrono::floor<std::chrono::seconds>(computer_time), kFarthest);
  return qxadc::CardCommand{.code = command.code};
}

}  // namespace qelora::simulator
