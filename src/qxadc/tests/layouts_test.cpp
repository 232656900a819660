#include <gtest/gtest.h>

#include <cstring>

#include "qxadc/card_command.h"
#include "qxadc/device_info.h"

namespace qelora::qxadc {
namespace {

template <typename Value, typename Block>
Value At(const Block& block, int offset) {
  Value value;
  std::memcpy(&value, reinterpret_cast<const char*>(&block) + offset, sizeof value);
  return value;
}

template <typename Block>
std::string TextAt(const Block& block, int offset) {
  return reinterpret_cast<const char*>(&block) + offset;
}

TEST(CardCommand, ClockCommandsPackTheTimeEachInItsOwnWay) {
  std::tm time{};
  ::strptime("2024-02-29 23:58:47", "%Y-%m-%d %H:%M:%S", &time);

  const CardCommand set = MakeSetClockCommand(time);
  EXPECT_EQ(At<std::uint16_t>(set, 0), 265);
  EXPECT_EQ(At<std::int32_t>(set, 4), 10);
  EXPECT_EQ((At<std::array<std::uint16_t, 5>>(set, 8)), (std::array<std::uint16_t, 5>{0x7EAF, 1, 29, 2, 44}));
  std::tm read = ReadSetClockCommand(set);
  EXPECT_EQ(::timegm(&read), 1709251127);

  const CardCommand reply = MakeGetClockReply(time);
  EXPECT_EQ((At<std::array<std::uint16_t, 6>>(reply, 8)), (std::array<std::uint16_t, 6>{0xBF57, 0, 29, 2, 44, 0}));
  read = ReadGetClockReply(reply);
  EXPECT_EQ(::timegm(&read), 1709251126);
}

TEST(CardCommand, SensorRepliesHaveTheirFieldsInPlace) {
  const CardCommand device = MakeDescribeDeviceReply({.channel = 2, .selector = 7});
  EXPECT_EQ(At<std::int16_t>(device, 66), 2);
  EXPECT_EQ(At<std::int16_t>(device, 64), 7);
  EXPECT_EQ(ReadDescribeDeviceReply(MakeDescribeDeviceReply({.channel = 30000, .selector = 7})).selector, 0);

  const CardCommand channel = MakeDescribeChannelReply({1, "Microphone", "Pa", 0.05f, 2e-5f});
  EXPECT_EQ(At<std::int16_t>(channel, 28), 1);
  EXPECT_EQ(TextAt(channel, 36), "Microphone");
  EXPECT_EQ(TextAt(channel, 164), "Pa");
  EXPECT_EQ(At<float>(channel, 180), 0.05f);
  EXPECT_EQ(At<float>(channel, 188), 2e-5f);

  const SensorChannel unterminated{0, std::string(300, 'n'), std::string(300, 'u'), 1, 1};
  EXPECT_EQ(ReadDescribeChannelReply(MakeDescribeChannelReply(unterminated)),
            (SensorChannel{0, std::string(128, 'n'), std::string(16, 'u'), 1, 1}));
}

TEST(DeviceInfoBlock, SensorSummaryLiesInBytes66To91) {
  DeviceInfoBlock block{};
  WriteSensorSummary({3, "m/s2", 1e-6f}, block);
  EXPECT_EQ(At<std::uint16_t>(block, 66), 3);
  EXPECT_EQ(TextAt(block, 68), "m/s2");
  EXPECT_EQ(At<float>(block, 88), 1e-6f);
  EXPECT_EQ(ReadSensorSummary(block).unit, "m/s2");
}

}  // namespace
}  // namespace qelora::qxadc
