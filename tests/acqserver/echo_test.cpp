#include <algorithm>

#include "qxadc/qxadc.h"
#include "scenario.h"

namespace qelora::test {
namespace {

using testing::Each;
using testing::FloatNear;

/// Writes 0.1 s of a constant as far ahead as needed, and returns the time at which it ends.
double WriteBurst(dataport::CDataportCtrl& generator, int dac_channel, float millivolts) {
  const std::vector<float> burst(std::lround(generator.FrequencyDac(dac_channel) / 10), millivolts);
  double end_s = 0;
  EXPECT_TRUE(WaitFor([&] {
    const int echo = generator.IdChanDac(dac_channel);
    end_s = (generator.CurrentSample(echo) + std::lround(generator.Frequency(echo) * 0.6)) /
            double{generator.Frequency(echo)};
    return generator.PutData(dac_channel, end_s, burst) == 0;
  }));
  return end_s;
}

struct EchoCase {
  const char* name;
  RigModule module;
};

class Echo : public testing::TestWithParam<EchoCase> {};

TEST_P(Echo, ShowsWhatALoopedInputSeesAtTheSameSamples) {
  RigModule module = GetParam().module;
  module.inputs = {Loop(1)};
  module.dac_outputs = 2;
  const Rig rig(module);
  Client client;
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  ASSERT_EQ(generator.SetChanDac(1), 0);
  ASSERT_EQ(generator.IdChanDac(1), 2);
  EXPECT_EQ(client.Commentary(2), "Генератор 2");
  EXPECT_EQ(client.Frequency(2), module.rate_hz);

  const double end_s = WriteBurst(generator, 1, 1000) + 0.05;
  const int size = static_cast<int>(module.rate_hz / 5);
  const auto looped = client.ReadAt(0, end_s, size);
  const auto echo = client.ReadAt(2, end_s, size);
  const auto is_high = [](float value) { return std::abs(value - 1000) < 0.5; };
  EXPECT_NEAR(std::ranges::count_if(echo, is_high), size / 2, 1);
  EXPECT_NEAR(std::ranges::find_if(echo, is_high) - echo.begin(),
              std::ranges::find_if(looped, is_high) - looped.begin(), 1);
  EXPECT_EQ(looped.back(), 0);
  EXPECT_EQ(echo.back(), 0);
  EXPECT_THAT(client.ReadAt(1, end_s, size), Each(0));
}

INSTANTIATE_TEST_SUITE_P(, Echo,
                         testing::Values(EchoCase{"WithLatency", {.type = 14}}, EchoCase{"OffsetBinary", {.type = 5}},
                                         EchoCase{"Wide", {.dac_bits = 32}},
                                         EchoCase{"WideOfTheOffsetBinaryType", {.type = 5, .dac_bits = 32}},
                                         EchoCase{"Repeated", {.rate_hz = 50'000, .dac_rate_hz = 25'000}},
                                         EchoCase{"Interpolated", {.dac_rate_hz = 40'000}}),
                         [](const auto& info) { return info.param.name; });

TEST(Output, TheEchoIncludesTheAttenuatorAndPlayedSamplesAreNotPlayedAgain) {
  // Four outputs at 200 kHz go round the output ring in 1.31 s.
  const Rig rig({.inputs = {Loop(3)}, .dac_outputs = 4, .dac_rate_hz = 200'000});
  Client client;
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  for (const int output : {1, 2, 3}) ASSERT_EQ(generator.SetChanDac(output), 0);
  ASSERT_EQ(generator.SetAttenuation(3, 0.25), 0);

  const double end_s = WriteBurst(generator, 3, 1000);
  for (const int channel : {0, 4}) {
    EXPECT_THAT(client.ReadAt(channel, end_s - 0.01, 1000), Each(FloatNear(250, 0.3f))) << channel;
    EXPECT_THAT(client.ReadAt(channel, end_s + 1.41, 35'000), Each(0)) << channel;
  }
}

TEST(Output, SharesTheTimeOfItsModulesInputsWhateverTheTimeCodesSay) {
  const Rig rig({{.bits = 32, .inputs = {Dc(0)}, .more_keys = R"("time_codes": {})"},
                 {.serial = 7,
                  .bits = 32,
                  .inputs = {Loop()},
                  .dac_outputs = 1,
                  .more_keys = R"("time_codes": {"offset": 2, "drift": 500})"}});
  Client client;
  client.WaitSeconds(0, 2.1);
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  client.WaitSeconds(0, 3.1);
  const double end_s = WriteBurst(generator, 0, 1000) + 0.05;
  const auto begin = [&](int channel) {
    const std::vector<float> block = client.ReadAt(channel, end_s, 5000);
    return std::ranges::find_if(block, [](float value) { return std::abs(value - 1000) < 0.5; }) - block.begin();
  };
  EXPECT_NEAR(begin(1), 1250, 1);
  EXPECT_NEAR(begin(2), 1250, 1);
}

TEST(Output, WithoutInputsBesideItPlaysOnAfterATimedStart) {
  const Rig rig({{.inputs = {Dc(0)}, .more_keys = R"("gps": {})"}, {.serial = 7, .dac_outputs = 1}});
  Client client;
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  client.WaitSeconds(0, 0.1);
  const std::int64_t start_s = QDateTime::currentSecsSinceEpoch() + 2;
  client.SetStartUTCTime(start_s);
  ASSERT_TRUE(WaitFor([&] { return client.GetStartTime() == start_s && client.CurrentTime(0) > 0.5; }));
  const int echo = generator.IdChanDac(0);
  EXPECT_GT(client.OriginTime(echo), 0.05) << "it began when the first module had begun";
  const double end_s = WriteBurst(generator, 0, 500);
  EXPECT_THAT(client.ReadAt(echo, end_s - 0.01, 1000), Each(FloatNear(500, 0.3f)));
}

TEST(Output, StaysListedWhileItsModuleIsAwayAndPlaysAgainAfterwards) {
  const RigModule other{.type = 14, .inputs = {Dc(0)}};
  const RigModule module{.inputs = {Loop()}, .dac_outputs = 1};
  const Rig rig({other, module});
  Client client;
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  WriteBurst(generator, 0, 1);

  rig.Rewrite(other);
  ASSERT_TRUE(WaitForKind(client, 2, ChannelKind::kGone));
  EXPECT_EQ(generator.IdChanDac(0), dataport::DacCode::kNoModule);
  const QSignalSpy modified(&client, &Client::Modify);
  rig.Rewrite({other, module});
  ASSERT_TRUE(WaitFor([&] { return !modified.empty() && client.Kind(2) == ChannelKind::kDac; }));
  client.WaitSeconds(1, 0.01);
  EXPECT_THAT(client.ReadAt(1, WriteBurst(generator, 0, 500) - 0.01, 1000), Each(FloatNear(500, 0.3f)));
}

TEST(Output, PlaysAtItsTimesThroughAPauseInWhichItsModuleIsHeldExclusivelyAndStartsAgainAfterIt) {
  // Of the same serial number, as modules of different types may be.
  const Rig rig({{.type = 14, .inputs = {Dc(0)}, .dac_outputs = 1}, {.inputs = {Loop()}, .dac_outputs = 1}});
  Client client;
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(1), 0);
  client.WaitSeconds(0, 1);
  ASSERT_EQ(qxadc::QxOpen(15, 0), 0);
  ASSERT_EQ(qxadc::QxExclusive1Open(15, 0), 0);
  const auto expect_burst = [&] {
    const double end_s = WriteBurst(generator, 1, 500);
    EXPECT_NEAR(end_s, client.CurrentTime(1), 0.8);
    for (const int channel : {1, generator.IdChanDac(1)}) {
      const std::vector<float> played = client.ReadAt(channel, end_s + 0.05, 5000);
      EXPECT_THAT(std::span(played).subspan(1300, 2400), Each(FloatNear(500, 0.3f))) << channel;
      EXPECT_THAT(std::span(played).last(1200), Each(FloatNear(0, 0.3f))) << channel;
    }
  };
  ASSERT_EQ(generator.SetChanDac(0), 0);
  expect_burst();

  const auto expect_restart = [&](int (*cause)(int, int)) {
    const auto origin_s = [&] { return generator.OriginTime(generator.IdChanDac(1)); };
    const double before_s = origin_s();
    ASSERT_EQ(cause(15, 0), 0);
    ASSERT_TRUE(WaitFor([&] { return origin_s() != before_s; }));
  };
  expect_restart(qxadc::AdcStopDac);
  expect_restart(qxadc::QxExclusive1Close);
  expect_burst();
}

}  // namespace
}  // namespace qelora::test
