#pragma once

#include <cstdint>
#include <ctime>
#include <string>

namespace qelora::qxadc {

enum class CommandCode : std::uint16_t {
  kPoll = 0,  ///< The state query, which every module answers.
  kListCard = 261,
  kGetClock = 264,
  kSetClock = 265,
  kReadFile = 272,
  kFileDataReply = 273,
  kDeleteFile = 276,
  kCreateFile = 278,
  kFileData = 279,
  kCloseFile = 280,
  kRefreshCard = 288,
  kFormatCard = 290,
  kWriteConfigBlock = 304,
  kDescribeDevice = 305,  ///< Reads the `ConfigBlock` of type 12 or of a recorder.
  kWriteSensorRecord = 312,
  kDescribeChannel = 313,  ///< Reads a `SensorRecord` of the same.
  kSetDeviceTime = 1027,   ///< Sets the clock of a PTP master.
  kRefused = 0xFFFF,       ///< In a reply: the module does not know the command.
};

/// A raw command to a module, and its reply.
struct CardCommand {
  CommandCode code{};
  std::uint16_t status = 0;  ///< In a reply: non-zero is an error.
  std::int32_t length = 0;
  std::uint8_t payload[504]{};
};
static_assert(sizeof(CardCommand) == 512);

// Times are the calendar fields of a `std::tm`; a module knows no time zone.

CardCommand MakeGetClockCommand();
/// The reply holds the seconds rounded down to an even number.
CardCommand MakeGetClockReply(const std::tm& time);
std::tm ReadGetClockReply(const CardCommand& reply);

CardCommand MakeSetClockCommand(const std::tm& time);
std::tm ReadSetClockCommand(const CardCommand& command);

/// The time is in seconds since 1970 (UTC).
CardCommand MakeSetDeviceTimeCommand(std::int64_t time_s);
std::int64_t ReadSetDeviceTimeCommand(const CardCommand& command);

/// The sensor channel that a module of type 12 has selected.
struct SensorSelection {
  std::int16_t channel = 0;
  std::int16_t selector = 0;
};

/// A sensor channel of a module of type 12. The texts are windows-1251.
struct SensorChannel {
  std::int16_t preamplifier = 0;
  std::string name;
  std::string unit;
  float sensitivity = 0;
  float reference = 0;

  bool operator==(const SensorChannel&) const = default;
};

CardCommand MakeDescribeDeviceCommand();
CardCommand MakeDescribeDeviceReply(SensorSelection selection);
/// A channel number that the reply has no selector for gets the selector 0.
SensorSelection ReadDescribeDeviceReply(const CardCommand& reply);

CardCommand MakeDescribeChannelCommand(SensorSelection selection);
SensorSelection ReadDescribeChannelCommand(const CardCommand& command);
CardCommand MakeDescribeChannelReply(const SensorChannel& channel);
SensorChannel ReadDescribeChannelReply(const CardCommand& reply);

}  // namespace qelora::qxadc
