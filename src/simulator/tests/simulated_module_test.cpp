#include "simulator/simulated_module.h"

#include <gmock/gmock.h>

#include "desk.h"
#include "formats/time_code.h"
#include "support/rig.h"

namespace qelora::simulator {
namespace {

using namespace std::chrono_literals;
using qxadc::DeviceInfoBlock;
using qxadc::Side;
using testing::ElementsAre;

TEST(SimulatedModule, QuantisesEnabledInputsWithTheirGainsAndClips) {
  Desk desk({.inputs = {test::Dc(1), test::Dc(5), test::Dc(-0.01), test::Dc(11), test::Dc(-11)}});
  desk.Set([](DeviceInfoBlock& block) {
    block.adc_channel_mask = 0b11101;
    block.gain_code[2] = 1;
    block.preamplifier_code[2] = 2;
  });
  desk.module.Start(Side::kAdc);
  EXPECT_EQ(desk.Run(1ms).adc_position, 25 * 4);
  EXPECT_THAT(desk.Ring(Side::kAdc, 5), ElementsAre(3277, -1311, 32767, -32768, 3277));

  Desk wide({.bits = 32, .inputs = {test::Dc(1), test::Dc(11), test::Dc(-11), test::Ramp()}});
  wide.module.Start(Side::kAdc);
  EXPECT_EQ(wide.Run(1ms).adc_position, 25 * 4 * 2);
  EXPECT_THAT(wide.Ring<std::int32_t>(Side::kAdc).subspan(4, 4), ElementsAre(838861 << 8, 0x7FFFFF00, INT_MIN, 256));
}

TEST(SimulatedModule, DigitalModeStreamsFourteenBits) {
  Desk desk({.inputs = {test::Dc(3), test::Dc(0), test::Square(50, 1)}, .more_keys = R"("digital_mode": true)"});
  desk.module.Start(Side::kAdc);
  EXPECT_EQ(desk.Run(20ms).adc_position, 500 * 14);
  EXPECT_THAT(desk.Ring(Side::kAdc, 4), ElementsAre(1, 0, 1, 0));
  EXPECT_THAT(desk.Ring(Side::kAdc).subspan(250 * 14, 4), ElementsAre(1, 0, 0, 0));
}

TEST(SimulatedModule, AfterAStallLongerThanTheRingItCatchesUpWithoutOverrunningAReader) {
  Desk desk({.rate_hz = 250'000, .inputs = {test::Ramp(), test::Dc(0), test::Dc(0)}});
  desk.module.Start(Side::kAdc);
  desk.time += 3s;
  std::int64_t read = 0;
  for (int poll = 0; poll < 40; ++poll) {
    for (int call = 0; call < 25; ++call) desk.Run(4ms);  // The host asks far more often than this reader.
    const std::int64_t written = desk.module.GetData().flag;
    for (; read < written; ++read) ASSERT_EQ(desk.Ring(Side::kAdc)[read * 3 % qxadc::kRingWords], read % 32768);
  }
  EXPECT_EQ(read, 7 * 250'000);
}

TEST(SimulatedModule, ALoopTrailsTheDacRingByItsDelayAndTheTypesLatency) {
  const struct {
    int type;
    double dac_rate_hz;
    int latency_frames;
  } cases[] = {{15, 100'000, 0},  {14, 100'000, 331}, {14, 50'000, 548}, {14, 200'000, 640},
               {14, 25'000, 533}, {6, 100'000, 29},   {5, 100'000, 9},   {3, 100'000, 1561},
               {0, 100'000, 26},  {15, 30'000, 0},    {15, 10'000, 0}};
  for (const auto& [type, dac_rate_hz, latency_frames] : cases) {
    Desk desk({.type = type, .inputs = {test::Loop(0, 1, 0.002)}, .dac_outputs = 1, .dac_rate_hz = dac_rate_hz});
    for (int n = 0; n < 32768; ++n) desk.Ring(Side::kDac)[n] = type == 5 ? n ^ 0x8000 : n;
    desk.StartBoth();
    for (int tick = 0; tick < 30; ++tick) desk.Run(3'333'333ns);
    for (int n = 0; n < 2499; ++n) {
      const double frame = (n - 50) * dac_rate_hz / 25'000 - latency_frames;
      ASSERT_NEAR(desk.Ring(Side::kAdc)[n], std::max(frame, 0.0), 0.45) << type << " " << dac_rate_hz << " " << n;
    }
  }
}

TEST(SimulatedModule, TheDacWaitsForTheAdcThenRunsAheadAndTakesFramesOnlyAsItPasses) {
  Desk desk({.bits = 32, .inputs = {test::Loop(0), test::Loop(1)}, .dac_outputs = 2, .dac_bits = 32});
  desk.Set([](DeviceInfoBlock& block) { block.dac_channel_mask = 0b11; });
  const auto dac = desk.Ring<std::int32_t>(Side::kDac);
  const auto frame = [&](int n) { return desk.Ring<std::int32_t>(Side::kAdc).subspan(2 * n, 2); };
  for (int n = 0; n < 40'000; ++n) dac[n] = n % 2 == 0 ? 1 << 20 : -(1 << 24);
  desk.module.Start(Side::kDac);
  EXPECT_EQ(desk.Run(50ms).dac_position, 0);
  desk.module.Start(Side::kAdc);
  EXPECT_EQ(desk.Run(10ms).dac_position, 3000 * 2 * 2);

  std::ranges::fill(dac.first(3000 * 2), 0);  // What has been passed plays all the same.
  dac[3000 * 2] = 1 << 22;
  desk.Run(30ms);
  EXPECT_THAT(frame(749), ElementsAre(1 << 20, -(1 << 24)));
  EXPECT_THAT(frame(750), ElementsAre(1 << 22, -(1 << 24)));

  DeviceInfoBlock block = desk.module.GetData();
  block.attenuation[1] = 0.25;
  desk.module.PutData(block);  // It acts at the output, not behind the FIFO.
  desk.module.Stop(Side::kDac);
  EXPECT_EQ(desk.Run(30ms).dac_position, block.dac_position);
  EXPECT_THAT(frame(999), ElementsAre(1 << 20, -(1 << 24)));
  EXPECT_THAT(frame(1000), ElementsAre(1 << 20, -(1 << 22)));
  EXPECT_THAT(frame(1500), ElementsAre(0, 0));
}

TEST(SimulatedModule, ANewGainKeepsTheStreamAndANewFrameRestartsIt) {
  Desk desk({.inputs = {test::Ramp(), test::Ramp()}});
  desk.module.Start(Side::kAdc);
  desk.Run(10ms);
  desk.Set([](DeviceInfoBlock& block) { block.gain_code[0] = 1; });
  EXPECT_EQ(desk.Run(10ms).adc_position, 1000);
  desk.Set([](DeviceInfoBlock& block) { block.adc_channel_mask = 1; });
  EXPECT_EQ(desk.Run(10ms).adc_position, 250);
}

TEST(SimulatedModule, AFastClockTakesMoreSamplesOfTheSameWorld) {
  Desk desk({.rate_hz = 1000, .inputs = {test::Gated(test::Dc(1), 0.5)}, .more_keys = R"("drift": 100000)"});
  desk.module.Start(Side::kAdc);
  for (int tick = 0; tick < 100; ++tick) desk.Run(10ms);
  EXPECT_EQ(desk.module.GetData().flag, 1100);
  EXPECT_EQ(desk.Ring(Side::kAdc)[549], 0);
  EXPECT_GT(desk.Ring(Side::kAdc)[550], 0);
}

TEST(SimulatedModule, StartsAtTheStartTimeAndMarksEachSecondWithATimeCode) {
  Desk desk({.rate_hz = 1000,
             .bits = 32,
             .inputs = {test::Dc(1), test::Dc(-1), test::Dc(0)},
             .more_keys = R"("time_codes": {"offset": 2.25})"});
  DeviceInfoBlock block = desk.module.GetData();
  block.start_time = (kEpochS + 1 + 11'644'473'600) * 10'000'000;
  desk.module.PutData(block);
  desk.module.Start(Side::kAdc);
  EXPECT_EQ(desk.Run(750ms).flag, 0);
  for (int tick = 0; tick < 500; ++tick) desk.Run(4ms);

  const auto samples = desk.Ring<std::int32_t>(Side::kAdc, 6000);
  for (const int second : {0, 1}) {
    const auto found = formats::DecodeTimeCodePacket(samples.subspan(second * 3000));
    ASSERT_TRUE(found);
    EXPECT_EQ(found->index, 750u * 3);
    EXPECT_EQ(found->packet.time_s, kEpochS + 4 + second);
  }
  EXPECT_EQ(std::ranges::count_if(samples, formats::IsTimeCodeStart), 2);
  EXPECT_EQ(samples[750 * 3 + 1] >> 8, -838861);
}

}  // namespace
}  // namespace qelora::simulator
