#include "qxadc/card_command.h"

#include <algorithm>

#include "qxadc/card_records.h"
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

}  // namespace

FatTime ToFatTime(const std::tm& time) {
  const int year = std::clamp(time.tm_year - kClockEpochYear, 0, 127);
  return {static_cast<std::uint16_t>(time.tm_hour << 11 | time.tm_min << 5 | time.tm_sec / 2),
          static_cast<std::uint16_t>(year << 9 | (time.tm_mon + 1) << 5 | time.tm_mday)};
}

std::tm FromFatTime(FatTime time) {
  const struct { int day, month, year; } date{time.date & 31, time.date >> 5 & 15, time.date >> 9};
  return ToCalendar(date, time.time >> 11, time.time >> 5 & 63, (time.time & 31) * 2);
}

CardCommand MakeGetClockCommand() {
  return {.code = CommandCode::kGetClock, .length = sizeof(CardCommand)};
}

CardCommand MakeGetClockReply(const std::tm& time) {
  auto clock = WithDate<ClockReply>(time);
  clock.time = ToFatTime(time).time;
  return Pack(CommandCode::kGetClock, sizeof clock, clock);
}

std::tm ReadGetClockReply(const CardCommand& reply) {
  const auto clock = Unpack<ClockReply>(reply);
  const std::tm time = FromFatTime({clock.time, 0});
  return ToCalendar(clock, time.tm_hour, time.tm_min, time.tm_sec);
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
  ConfigBlock block{};
  block.reported.Select(selection);
  return Pack(CommandCode::kDescribeDevice, sizeof block, block);
}

SensorSelection ReadDescribeDeviceReply(const CardCommand& reply) {
  return Unpack<ConfigBlock>(reply).reported.Selection();
}

CardCommand MakeDescribeChannelCommand(SensorSelection selection) {
  return Pack(CommandCode::kDescribeChannel, 0, selection);
}

SensorSelection ReadDescribeChannelCommand(const CardCommand& command) {
  return Unpack<SensorSelection>(command);
}

CardCommand MakeDescribeChannelReply(const SensorChannel& channel) {
  SensorRecord stored;
  stored.preamplifier = channel.preamplifier;
  channel.name.copy(stored.name, sizeof stored.name);
  channel.unit.copy(stored.unit, sizeof stored.unit);
  stored.sensitivity = channel.sensitivity;
  stored.reference = channel.reference;
  return Pack(CommandCode::kDescribeChannel, sizeof stored, stored);
}

SensorChannel ReadDescribeChannelReply(const CardCommand& reply) {
  const auto stored = Unpack<SensorRecord>(reply);
  return {stored.preamplifier, TextOf(stored.name), TextOf(stored.unit), stored.sensitivity, stored.reference};
}

}  // namespace qelora::qxadc
