#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "qxadc/qxadc.h"
#include "support/client/client.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::dataport {
namespace {

using testing::ElementsAre;

/// Module 0 has a DAC and a sensor supply, module 1 a modulator.
class Devices : public testing::Test {
 protected:
  test::Rig rig_{std::vector<test::RigModule>{{.inputs = {test::Dc(0), test::Dc(0)}, .dac_outputs = 1},
                                              {.type = 17, .serial = 40'000, .inputs = {test::Dc(0)}}}};
  test::Client port_;
};

TEST_F(Devices, ChannelsNameTheirModules) {
  EXPECT_EQ(port_.QuanDSP(), 2);
  EXPECT_THAT((std::array{port_.QuanPhChan(0), port_.QuanPhChan(2), port_.QuanPhChan(50)}), ElementsAre(2, -3, -2));
  EXPECT_THAT((std::array{port_.TypeAdc(1), port_.NumModule(1), port_.NumPhChan(1), port_.WorkChanADC(1)}),
              ElementsAre(15, 0, 1, 2));
  EXPECT_THAT((std::array{port_.TypeAdc(2), port_.NumModule(2), port_.NumDSP(2), port_.TypeAdc(3)}),
              ElementsAre(17, 1, 0, -4));
  EXPECT_EQ(port_.ChannelId(2), 40'000LL * 65536 + 17 * 256 - (1LL << 32));
  EXPECT_THAT((std::array{port_.NullPointer(1, 1), port_.NullPointer(1, 4), port_.DecadeBufferSize(4)}),
              ElementsAre(580'000, -6, 5000));
}

TEST_F(Devices, DigitalPortTakesWordsAndBits) {
  ASSERT_EQ(port_.SetDigOutEnable(0, 0xFF), 0);
  port_.SetDigOutput(0, 0b0101);
  port_.SetBitDigOutput(0, 1);
  port_.ClrBitDigOutput(0, 0);
  EXPECT_EQ(port_.GetDigOutput(0), 0b0110);
  EXPECT_EQ(port_.GetDigOutEnable(0), 0xFF);
  EXPECT_EQ(port_.SetBitDigOutput(0, port_.GetDigBits(0)), -6);
  EXPECT_EQ(port_.GetDigInput(2), -4);
}

TEST_F(Devices, ALineThatAKilledProgramHasRaisedGoesLowAndThatOfOneThatEndsInOrderStays) {
  test::Process killed("client_peer"), ending("client_peer");
  for (const auto& [peer, line] : {std::pair(&killed, "line 1"), {&ending, "line 2"}}) {
    for (const char* command : {"connect", line}) {
      peer->WriteLine(command);
      ASSERT_EQ(peer->ReadLine(), "0") << command;
    }
  }
  ending.WriteLine("quit");
  ASSERT_EQ(ending.WaitForExit(), 0);
  EXPECT_EQ(port_.GetDigOutput(0), 0b110);
  killed.Kill();
  EXPECT_TRUE(test::WaitFor([&] { return port_.GetDigOutput(0) == 0b100; })) << port_.GetDigOutput(0);
}

TEST_F(Devices, PwmChangesOneChannelAndKeepsTheOthers) {
  EXPECT_EQ(port_.StartPWM(1, 0), -7) << "nobody has asked for the modulator yet";
  EXPECT_EQ(port_.GetPWMEnable(0), 0);
  ASSERT_EQ(port_.GetPWMEnable(1), 1);
  EXPECT_EQ(port_.SetFreqPWM(1, 2, 1000), 0);
  for (const int channel : {0, 2, 1, 3}) port_.SetOnDutyPWM(1, channel, 100 + channel, 10 + channel);
  port_.StartPWM(1, 0);
  port_.StartPWM(1, 2);
  port_.StopPWM(1, 2);
  EXPECT_EQ(port_.RegulatorPWM(1, std::array{0.5f, 2.0f}), 0);

  qxadc::DeviceInfoBlock block{};
  ASSERT_EQ(qxadc::QxGetInfo(17, 0, &block), 0);
  EXPECT_EQ(block.pwm.period, 1000);
  EXPECT_THAT(block.pwm.duty, ElementsAre(100, 101, 102));
  EXPECT_THAT(block.pwm.shift, ElementsAre(0, 11, 12));
  EXPECT_THAT(block.pwm.running, ElementsAre(1, 0, 0));
  EXPECT_THAT(std::span(block.pwm.regulator, block.pwm.regulator_count), ElementsAre(0.5f, 2.0f));

  // As the modules' host does it for a killed program.
  ASSERT_EQ(qxadc::QxStopPWM(17, 0, 1, 0, 0), 0);
  port_.StartPWM(1, 1);
  ASSERT_EQ(qxadc::QxGetInfo(17, 0, &block), 0);
  EXPECT_THAT(block.pwm.running, ElementsAre(0, 1, 0));
}

TEST_F(Devices, ProgramsThatChangeTheirPwmDutiesAtOnceKeepEachOthers) {
  constexpr int kMostRounds = 1000;
  ASSERT_EQ(port_.GetPWMEnable(1), 1);
  test::Client other;
  for (int duty = 1; duty <= kMostRounds; ++duty) {
    {
      const std::jthread at_once([&] { other.SetOnDutyPWM(1, 1, duty, 0); });
      port_.SetOnDutyPWM(1, 0, duty, 0);
    }
    qxadc::DeviceInfoBlock block{};
    ASSERT_EQ(qxadc::QxGetData(17, 0, &block), 0);
    ASSERT_THAT(block.pwm.duty, ElementsAre(duty, duty, 0));
  }
}

TEST_F(Devices, EachTriggerSwitchReachesOnlyItsOwnSetting) {
  const struct {
    int module, setting;
    int (*read)(int, int, int*);
  } switches[] = {{0, kExternalStart, qxadc::QxGetEnableExtStartADC},
                  {0, kExternalClock, qxadc::QxGetEnableExtFreqADC},
                  {0, kMasterSync, qxadc::QxGetMasterSynchr},
                  {-1, kExternalStart, qxadc::QxGetEnableExtStartDAC},
                  {-1, kExternalClock, qxadc::QxGetEnableExtFreqDAC}};
  for (const auto& chosen : switches) {
    for (const auto& each : switches) {
      int on = &each == &chosen;
      port_.Triger(each.module, each.setting, &on, nullptr);
    }
    for (const auto& each : switches) {
      int in_module = -1;
      int answered = -1;
      each.read(15, 0, &in_module);
      port_.Triger(each.module, -each.setting, &answered, nullptr);
      EXPECT_THAT((std::array{in_module, answered}), testing::Each(int{&each == &chosen})) << &each - switches;
    }
  }
}

TEST_F(Devices, SettingsReachTheModuleAndTheList) {
  EXPECT_EQ(port_.GetFrequency(-1), 100'000);
  EXPECT_EQ(port_.SetICP(0, 1, 1), 0);
  EXPECT_THAT((std::array{port_.GetICP(0, 0), port_.GetICP(0, 1), port_.SetICP(1, 0, 1), port_.GetICP(1, 0)}),
              ElementsAre(0, 1, -2, -3));

  EXPECT_THAT((std::array{port_.SetSinDiffChannel(0, 1, 1), port_.SetSinDiffChannel(0, 0, -1),
                          port_.SetSinDiffChannel(0, 1, -1)}),
              ElementsAre(1, 0, 1));

  float clock_hz = 8e6f;
  port_.Triger(0, kExternalClockRate, nullptr, &clock_hz);
  clock_hz = 0;
  port_.Triger(0, -kExternalClockRate, nullptr, &clock_hz);
  EXPECT_EQ(clock_hz, 8e6f);

  const float rate_hz = port_.GetNextFreq(0, 0);
  ASSERT_GT(rate_hz, 25'000);
  EXPECT_EQ(port_.SetFrequency(0, rate_hz), rate_hz);
  EXPECT_EQ(port_.OnOffChannel(0, 1, -1), 1);
  EXPECT_EQ(port_.OnOffChannel(0, 1, 0), 0);
  EXPECT_TRUE(
      test::WaitFor([&] { return port_.Frequency(0) == rate_hz && port_.Kind(1) == ChannelKind::kSwitchedOff; }));
}

TEST_F(Devices, ANewRateNeverStandsBesideTheSamplesOfTheOldOne) {
  port_.WaitUntil(0, 2);
  for (const double new_rate_hz : {10'000, 50'000, 10'000, 50'000, 10'000, 50'000, 10'000, 50'000}) {
    double taken_hz = 0;
    const auto change = std::async(std::launch::async, [&] { qxadc::QxSetFreqADC(15, 0, new_rate_hz, &taken_hz); });
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(400);
    while (std::chrono::steady_clock::now() < end) {
      const float rate_hz = port_.Frequency(0);
      const auto sample = static_cast<double>(port_.CurrentSample(0));
      if (sample <= 0 || rate_hz != port_.Frequency(0)) continue;
      ASSERT_NEAR(sample / rate_hz, port_.WorkingTime(), 1);
    }
  }
}

}  // namespace
}  // namespace qelora::dataport
