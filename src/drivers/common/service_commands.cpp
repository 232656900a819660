#include "drivers/common/service_commands.h"

#include <algorithm>
#include <array>

namespace qelora::drivers {

qxadc::CardCommand CommandWithBytes(Command code, std::span<const std::uint8_t> bytes, std::size_t unit_bytes) {
  const std::size_t units = std::min(bytes.size(), sizeof(qxadc::CardCommand::payload)) / unit_bytes;
  qxadc::CardCommand command = MakeCommand(code, units);
  std::copy_n(bytes.begin(), units * unit_bytes, command.payload);
  return command;
}

std::optional<qxadc::CardCommand> ControlCommand(const qxadc::DeviceInfoBlock& caller) {
  const auto [operation, first, second, unused] = caller.sync_words;
  if (operation == kPulse && first == 1) return MakeCommand(Command::kControlPulse);
  if (operation != kValue || second == 0) return std::nullopt;
  const std::array value{first, second};
  return CommandWith(Command::kControlValue, sizeof value, value);
}

std::optional<qxadc::CardCommand> SetupCommand(const qxadc::DeviceInfoBlock& caller) {
  const auto [operation, bits, baud_low, baud_high] = caller.sync_words;
  if (operation != kSetPort) return std::nullopt;
  const auto field = [word = bits](int shift, int mask) { return static_cast<std::uint16_t>(word >> shift & mask); };
  return CommandWith(Command::kSetup, 0,
                     SetupPayload{field(0, 0xF), baud_low, baud_high, {field(4, 1), field(5, 1), field(6, 1)}});
}

}  // namespace qelora::drivers
