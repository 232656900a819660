#pragma once

#include <cstring>
#include <optional>
#include <span>

#include "drivers/common/parameter_block.h"

/// The commands to a module's quartz and serial port. The caller's first sync word selects what is done, and the others
/// are the arguments.
namespace qelora::drivers {

enum SubOperation : std::uint16_t { kPulse = 1, kValue = 2, kSetPort = 1 };

/// Of the answer to `Command::kPing`.
inline constexpr std::size_t kPingAnswerBytes = 12;

template <typename Payload>
qxadc::CardCommand CommandWith(Command code, std::uint32_t count, const Payload& payload) {
  qxadc::CardCommand command = MakeCommand(code, count);
  std::memcpy(command.payload, &payload, sizeof payload);
  return command;
}

/// With as many of the bytes as fit, counted in units of `unit_bytes`.
qxadc::CardCommand CommandWithBytes(Command code, std::span<const std::uint8_t> bytes, std::size_t unit_bytes = 1);

/// Each is empty when the words ask for nothing.
std::optional<qxadc::CardCommand> ControlCommand(const qxadc::DeviceInfoBlock& caller);
std::optional<qxadc::CardCommand> SetupCommand(const qxadc::DeviceInfoBlock& caller);

}  // namespace qelora::drivers
