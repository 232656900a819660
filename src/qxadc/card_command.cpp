#include "qxadc/card_command.h"

#include <cstddef>
#include <cstring>

#include "qxadc/field_text.h"

namespace qelora::qxadc {
namespace {

constexpr int kClockEpochYear = 80;  // 1980, as `std::tm` counts

/// Payloads. Their offsets are 8 less than those in the command block.
struct ClockReply {
  std::uint16_t time;  // hours << 11 | minutes << 5 | seconds / 2
  std::uint16_t unused;
  std::uint16_t day;
  std::uint16_t month;
  std::int32_t year;
};
static_assert(sizeof(ClockReply) == 12);

struct ClockSetting {
  std::uint16_t time;  // low four bits of the hours << 12 | minutes << 6 | seconds
  std::uint16_t hours_high;
  std::uint16_t day;
  std::uint16_t month;
  std::uint16_t year;
};
static_assert(sizeof(ClockSetting) == 10);

struct DeviceTimeSetting {
  std::uint8_t head[8] = {0x01, 0x00, 0x00, 0x01, 0x00, 0x0C, 0x20, 0x0F};
  std::uint8_t seconds[6] = {};  // most significant first
};
constexpr std::int32_t kDeviceTimeLength = 64;

constexpr int kSensorChannels = 3;

struct DeviceDescription {
  std::uint8_t unused[52];
  std::int16_t selectors[kSensorChannels];
  std::int16_t selected_channel;
};
static_assert(offsetof(DeviceDescription, selected_channel) == 66 - 8);

struct ChannelDescription {
  std::uint8_t unused_0[20];
  std::int16_t preamplifier;
  std::uint8_t unused_22[6];
  char name[128];
  char unit[16];
  float sensitivity;
  std::uint8_t unused_176[4];
  float reference;
};
static_assert(offsetof(ChannelDescription, preamplifier) == 28 - 8);
static_assert(offsetof(ChannelDescription, name) == 36 - 8);
static_assert(offsetof(ChannelDescription, reference) == 188 - 8);

template <typename Payload>
CardCommand Pack(CommandCode code, std::int32_t length, const Payload& payload) {
  CardCommand command{.code = code, .length = length};
  std::memcpy(command.payload, &payload, sizeof payload);
  return command;
}

template <typename Payload>
Payload Unpack(const CardCommand& command) {
  Payload payload;
  std::memcpy(static_cast<void*>(&payload), command.payload, sizeof payload);
  return payload;
}

template <typename Payload>
Payload WithDate(const std::tm& time) {
  Payload payload{};
  payload.day = time.tm_mday;
  payload.month = time.tm_mon + 1;
  payload.year = time.tm_year - kClockEpochYear;
  return payload;
}

template <typename Payload>
std::tm ToCalendar(const Payload& date, int hours, int minutes, int seconds) {
  std::tm time{};
  time.tm_year = static_cast<std::uint16_t>(date.year) + kClockEpochYear;
  time.tm_mon = date.month - 1;
  time.tm_mday = date.day;
  time.tm_hour = hours;
  time.tm_min = minutes;
  time.tm_sec = seconds;
  return time;
}

bool HasSelector(int channel) {
  return channel >= 0 && channel < kSensorChannels;
}

}  // namespace

CardCommand MakeGetClockCommand() {
  return {.code = CommandCode::kGetClock, .length = sizeof(CardCommand)};
}

CardCommand MakeGetClockReply(const std::tm& time) {
  auto clock = WithDate<ClockReply>(time);
  clock.time = time.tm_hour << 11 | time.tm_min << 5 | time.tm_sec / 2;
  return Pack(CommandCode::kGetClock, sizeof clock, clock);
}

std::tm ReadGetClockReply(const CardCommand& reply) {
  const auto clock = Unpack<ClockReply>(reply);
  return ToCalendar(clock, clock.time >> 11, clock.time >> 5 & 63, (clock.time & 31) * 2);
}

CardCommand MakeSetClockCommand(const std::tm& time) {
  auto clock = WithDate<ClockSetting>(time);
  clock.time = (time.tm_hour & 15) << 12 | time.tm_min << 6 | time.tm_sec;
  clock.hours_high = time.tm_hour >> 4;
  return Pack(CommandCode::kSetClock, sizeof clock, clock);
}

std::tm ReadSetClockCommand(const CardCommand& command) {
  const auto clock = Unpack<ClockSetting>(command);
  return ToCalendar(clock, clock.hours_high << 4 | clock.time >> 12, clock.time >> 6 & 63, clock.time & 63);
}

CardCommand MakeSetDeviceTimeCommand(std::int64_t time_s) {
  DeviceTimeSetting setting;
  for (int byte = std::size(setting.seconds); byte-- > 0; time_s >>= 8) setting.seconds[byte] = time_s & 0xFF;
  return Pack(CommandCode::kSetDeviceTime, kDeviceTimeLength, setting);
}

std::int64_t ReadSetDeviceTimeCommand(const CardCommand& command) {
  const auto setting = Unpack<DeviceTimeSetting>(command);
  std::int64_t time_s = 0;
  for (const std::uint8_t byte : setting.seconds) time_s = time_s << 8 | byte;
  return time_s;
}

CardCommand MakeDescribeDeviceCommand() {
  return {.code = CommandCode::kDescribeDevice};
}

CardCommand MakeDescribeDeviceReply(SensorSelection selection) {
  DeviceDescription device{};
  device.selected_channel = selection.channel;
  if (HasSelector(selection.channel)) device.selectors[selection.channel] = selection.selector;
  return Pack(CommandCode::kDescribeDevice, sizeof device, device);
}

SensorSelection ReadDescribeDeviceReply(const CardCommand& reply) {
  const auto device = Unpack<DeviceDescription>(reply);
  const std::int16_t channel = device.selected_channel;
  return {channel, HasSelector(channel) ? device.selectors[channel] : std::int16_t{0}};
}

CardCommand MakeDescribeChannelCommand(SensorSelection selection) {
  return Pack(CommandCode::kDescribeChannel, 0, selection);
}

SensorSelection ReadDescribeChannelCommand(const CardCommand& command) {
  return Unpack<SensorSelection>(command);
}

CardCommand MakeDescribeChannelReply(const SensorChannel& channel) {
  ChannelDescription stored{};
  stored.preamplifier = channel.preamplifier;
  channel.name.copy(stored.name, sizeof stored.name);
  channel.unit.copy(stored.unit, sizeof stored.unit);
  stored.sensitivity = channel.sensitivity;
  stored.reference = channel.reference;
  return Pack(CommandCode::kDescribeChannel, sizeof stored, stored);
}

SensorChannel ReadDescribeChannelReply(const CardCommand& reply) {
  const auto stored = Unpack<ChannelDescription>(reply);
  return {stored.preamplifier, TextOf(stored.name), TextOf(stored.unit), stored.sensitivity, stored.reference};
}

}  // namespace qelora::qxadc
