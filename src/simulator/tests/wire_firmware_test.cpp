#include "simulator/wire/wire_firmware.h"

#include <gmock/gmock.h>

#include "simulator/rig_file.h"
#include "support/wire.h"

namespace qelora::simulator {
namespace {

using namespace std::chrono_literals;
using drivers::Action;

/// A Quenta at 50 kHz whose blocks of 200 words last 2 ms each, with its first output looped to its one input.
class WiredQuenta : public testing::Test {
 protected:
  void Start(Action dac) {
    drivers::ParameterBlock settings{};
    settings.code = drivers::Command::kSettings;
    settings.adc_action = Action::kStart;
    settings.dac_action = dac;
    settings.adc_channel_mask = settings.dac_channel_mask = 1;
    settings.adc_rate_code = settings.dac_rate_code = 2;
    settings.adc_words = settings.dac_words = 200;
    settings.dac_buffer_words = 2000;
    RunUntil(0s);
    firmware_.TakeCommand(drivers::AsCommand(settings));
  }

  void RunUntil(std::chrono::nanoseconds time) { firmware_.Advance({1h + time, 1h + time}); }

  /// Block n is the constant n, from 1 on. Returns how many were taken.
  int Supply() {
    const int before = supplied_;
    while (firmware_.WantsDacBlock()) {
      std::array<std::int32_t, 128> samples;
      samples.fill(++supplied_ << 8);
      firmware_.TakeDacBlock(std::bit_cast<std::array<std::int16_t, 256>>(samples));
    }
    return supplied_ - before;
  }

  /// The number of each block that is ready, and its first sample.
  std::vector<std::pair<int, int>> Read() {
    std::vector<std::pair<int, int>> blocks;
    std::array<std::int16_t, 252> words{};
    while (const auto number = firmware_.NextAdcBlock(words)) {
      blocks.emplace_back(*number, std::bit_cast<std::array<std::int32_t, 126>>(words)[0] >> 8);
    }
    return blocks;
  }

  WireFirmware firmware_{ParseRig(test::RigText({test::OnUsb({.type = 17,
                                                              .rate_hz = 50'000,
                                                              .bits = 32,
                                                              .inputs = {test::Loop()},
                                                              .dac_outputs = 1,
                                                              .dac_rate_hz = 50'000,
                                                              .dac_bits = 32})}))[0],
                         {252, 256}};
  int supplied_ = 0;
};

TEST_F(WiredQuenta, HoldsHalfASecondForALateReaderAndThenDropsBlocks) {
  Start(Action::kNone);
  EXPECT_EQ(Supply(), 0);
  RunUntil(1s);
  const auto held = Read();
  ASSERT_EQ(held.size(), 250u);
  EXPECT_EQ(held.front().first, 1);
  RunUntil(1002ms);
  EXPECT_THAT(Read(), testing::ElementsAre(std::pair(501, 0)));
}

TEST_F(WiredQuenta, IsSilentAsSoonAsItsDacHasNothingToPlay) {
  Start(Action::kStart);
  EXPECT_EQ(Supply(), 10);
  for (auto time = 0ms; time <= 100ms; time += 4ms) RunUntil(time);
  const auto blocks = Read();
  ASSERT_EQ(blocks.size(), 50u);
  for (const auto& [number, level] : blocks) EXPECT_EQ(level, number > 10 ? 0 : number);
}

TEST_F(WiredQuenta, WaitsForALateDacWhenItWasLateItselfAndNeverPlaysABlockOutOfItsTime) {
  Start(Action::kStart);
  EXPECT_EQ(Supply(), 10);
  RunUntil(400ms);
  EXPECT_EQ(Read().size(), 9u);

  // By now it has given up waiting for the blocks up to 0.1 s.
  RunUntil(600ms);
  while (Supply() > 0) RunUntil(600ms);
  const auto blocks = Read();
  EXPECT_EQ(blocks.size(), 250u);
  for (const auto& [number, level] : blocks) EXPECT_EQ(level, number > 10 && number <= 51 ? 0 : number);
}

TEST(WiredTosk, DrivesItsLinesWithoutAnEnableWord) {
  WireFirmware firmware(
      ParseRig(test::RigText({test::OnUsb({.type = 9, .bits = 20, .inputs = {test::LineLoop(3)}})}))[0], {252, 256});
  drivers::ParameterBlock settings{};
  settings.code = drivers::Command::kSettings;
  settings.adc_action = Action::kStart;
  settings.adc_channel_mask = 1;
  settings.adc_rate_code = 320;
  settings.digital_output = 1 << 3;
  firmware.Advance({1h, 1h});
  firmware.TakeCommand(drivers::AsCommand(settings));
  for (auto time = 0ms; time <= 100ms; time += 4ms) firmware.Advance({1h + time, 1h + time});
  std::array<std::int16_t, 252> words{};
  ASSERT_TRUE(firmware.NextAdcBlock(words));
  EXPECT_NE(words[250], 0);
}

}  // namespace
}  // namespace qelora::simulator
