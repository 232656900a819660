// A driver's life, and what QxADC gets of it.

#include <future>

#include "drivers/common/driver_module.h"
#include "drivers/usb/tests/scripted_device.h"
#include "platform/registry.h"
#include "qxadc/settings.h"
#include "simulator/rig_file.h"
#include "simulator/wire/usb_device.h"
#include "support/wait.h"
#include "support/wire.h"

namespace qelora::drivers::usb {
namespace {

using namespace std::chrono_literals;
using qxadc::DeviceInfoBlock;
using qxadc::Side;
using test::WaitFor;

/// Emulated firmware behind its driver, which has a clock of the test's.
struct Emulated {
  Emulated(const test::RigModule& description, const platform::Clock& clock)
      : spec(simulator::ParseRig(test::RigText({test::OnUsb(description)}))[0]),
        device(std::make_shared<simulator::UsbDevice>(spec)),
        driver(FamilyOfType(description.type)->make_driver(device, clock)) {
    EXPECT_EQ(driver->StartUp(), 0u);
  }

  void Silence(bool on = true) {
    spec.surroundings.wire_faults.is_silent = on;
    device->SetSurroundings(spec.surroundings);
  }

  simulator::ModuleSpec spec;
  std::shared_ptr<simulator::UsbDevice> device;
  std::shared_ptr<Driver> driver;
};

bool IsDone(const auto& future) {
  return future.wait_for(0s) == std::future_status::ready;
}

TEST(Silence, TimesOutWhileAnotherModuleStreamsOn) {
  test::FakeClock clock;
  Emulated silent({.type = 14, .inputs = {test::Ramp()}}, clock);
  const Emulated other({.type = 14, .inputs = {test::Ramp()}}, clock);
  DriverModule module(silent.driver);
  ASSERT_EQ(other.driver->Start(Side::kAdc), 0u);
  silent.Silence();

  // A second passes for every 16 blocks of the other module.
  const auto seconds_until_done = [&](const auto& call) {
    for (int seconds = 0;; ++seconds, clock.Advance(1s)) {
      const std::int64_t blocks = other.driver->GetData().flag;
      EXPECT_TRUE(WaitFor([&] { return other.driver->GetData().flag >= blocks + 16; }));
      module.GetData();
      if (IsDone(call)) return seconds;
    }
  };
  // A caller's own read holds the channel for 12 s, which is longer than another waits for it.
  qxadc::CardCommand reply;
  auto read = std::async([&] { return silent.driver->ReceiveCommand(reply); });
  ASSERT_TRUE(WaitFor([&] { return clock.Sleepers() == 1; }));
  std::atomic<bool> has_begun = false;
  auto second = std::async([&] {
    has_begun = true;
    return module.GetInfo();
  });
  ASSERT_TRUE(WaitFor([&] { return has_begun.load(); }));
  test::RunEventsFor(200ms);
  EXPECT_FALSE(IsDone(second));
  clock.Advance(10s);
  EXPECT_EQ(second.get(), 0x410000);
  EXPECT_FALSE(IsDone(read));
  clock.Advance(2s);
  EXPECT_EQ(read.get(), 0x480000u);
  EXPECT_EQ(At(reply, 0), 0xFFFFu);

  auto query = std::async([&] { return module.GetInfo(); });
  EXPECT_THAT(seconds_until_done(query), testing::AllOf(testing::Ge(10), testing::Lt(15)));
  EXPECT_EQ(query.get(), 0x480000);
  EXPECT_EQ(module.GetInfo(), 0x480000) << "without the clock: it is waited for only briefly now";
  EXPECT_EQ(silent.driver->ReceiveCommand(reply), 0x480000u);

  silent.Silence(false);
  EXPECT_TRUE(WaitFor([&] { return module.GetInfo() == 0; }));
  silent.Silence();
  query = std::async([&] { return module.GetInfo(); });
  ASSERT_TRUE(WaitFor([&] { return clock.Sleepers() == 1; })) << "it has its whole time again";
  silent.driver->Release();
  EXPECT_EQ(query.get(), qxadc::kNotReady);
}

/// Lets the module's answer to this call time out.
template <typename Call>
StatusWord InVain(test::FakeClock& clock, Call call) {
  auto result = std::async(call);
  EXPECT_TRUE(WaitFor([&] { return clock.Sleepers() == 2; }));  // One of them keeps the module alive.
  clock.Advance(10s);
  return result.get();
}

TEST(Silence, LeavesOlderAnswersThatAreTakenForNoNewOnes) {
  Bench bench(16, Identity(2, 1));
  const auto set_gain = [&](std::uint16_t code) {
    bench.block.gain_code[0] = code;
    return bench.driver->PutInfo(bench.block);
  };
  bench.device->is_silent = true;
  EXPECT_EQ(InVain(bench.clock, [&] { return set_gain(1); }), 0x580000u);
  std::uint32_t unused = 0;
  EXPECT_EQ(bench.driver->GetDigInput(unused), 0x480000u);
  EXPECT_EQ(set_gain(2), 0x580000u);
  ASSERT_EQ(bench.driver->SendCommand(qxadc::MakeGetClockCommand()), 0u);
  bench.device->is_silent = false;
  const std::vector<Block> owed(bench.device->commands.end() - 4, bench.device->commands.end());
  bench.device->answer = [&](const Block& command) {
    for (const Block& older : owed) std::ranges::copy(older, std::back_inserter(bench.device->replies));
    return command;
  };
  EXPECT_EQ(set_gain(3), 0u);
  EXPECT_EQ(bench.driver->GetData().gain_code[0], 3);
  qxadc::CardCommand reply;
  EXPECT_EQ(bench.driver->ReceiveCommand(reply, 10ms), 0u) << "a caller's is kept for it";
}

TEST(Silence, EndsWithAnyReplyHoweverLate) {
  Bench bench(16, Identity(2, 1));
  bench.device->is_silent = true;
  qxadc::DeviceInfoBlock unused;
  InVain(bench.clock, [&] { return bench.driver->GetInfo(unused); });
  const qxadc::CardCommand list{qxadc::CommandCode::kListCard};
  ASSERT_EQ(bench.driver->SendCommand(list), 0u);
  const Block reply = std::bit_cast<Block>(list);
  bench.device->late_replies.assign(reply.begin(), reply.end());
  qxadc::CardCommand received;
  EXPECT_EQ(bench.driver->ReceiveCommand(received), 0x480000u);
  ASSERT_EQ(bench.driver->SendCommand(list), 0u);
  EXPECT_EQ(bench.driver->ReplyTime(), 12s) << "the next one may take its time";
}

TEST(KeepAlive, LetsTheUsersOfAModuleThatSpeaksAgainStartItAnew) {
  Bench bench(16, Identity(2, 1));
  const auto pass = [&](std::chrono::seconds time) {
    EXPECT_TRUE(WaitFor([&] { return bench.clock.Sleepers() == 1; }));
    bench.clock.Advance(time);
  };
  bench.device->is_silent = true;
  pass(60s);
  pass(10s);
  EXPECT_TRUE(WaitFor([&] { return bench.clock.Sleepers() == 1; }));
  const int counter = bench.driver->GetData().change_counter;
  bench.device->is_silent = false;
  pass(60s);
  EXPECT_TRUE(WaitFor([&] { return bench.driver->GetData().change_counter == counter + 1; }));
}

TEST(Silence, ThatEndsLeavesAModuleAloneThatOnlyPlays) {
  for (const std::uint32_t inputs : {0, 3}) {
    Bench bench(16, Identity(2, 1));
    bench.block.adc_channel_mask = inputs;
    ASSERT_EQ(bench.driver->PutInfo(bench.block), 0u);
    ASSERT_EQ(bench.driver->Start(Side::kDac), 0u);
    bench.device->is_silent = true;
    InVain(bench.clock, [&] { return bench.driver->SetDigOutput(1); });
    const int counter = bench.driver->GetData().change_counter;
    bench.device->is_silent = false;
    EXPECT_EQ(bench.driver->SetDigOutput(1), 0u);
    EXPECT_EQ(bench.driver->GetData().change_counter - counter, inputs != 0) << "each change interrupts all modules";
  }
}

TEST(KeepAlive, NoticesAnAdcThatStandsUnlessItAwaitsASignal) {
  for (const auto& [offset, width, counts] : {std::tuple{0, 0, true}, {712, 2, false}, {714, 2, false}}) {
    Bench bench(16, Identity(2, 1));
    SCOPED_TRACE(offset);
    const auto minute_counts = [&] {
      const int counter = bench.driver->GetData().change_counter;
      EXPECT_TRUE(WaitFor([&] { return bench.clock.Sleepers() == 1; }));
      bench.clock.Advance(60s);
      EXPECT_TRUE(WaitFor([&] { return bench.clock.Sleepers() == 1 && bench.device->Story() == "#0"; }));
      return bench.driver->GetData().change_counter != counter;
    };
    bench.driver->PutInfo(bench.block = With({{offset, width, 1}}, bench.block));
    ASSERT_EQ(bench.driver->Start(Side::kAdc), 0u);
    bench.device->Story();
    EXPECT_FALSE(minute_counts());
    EXPECT_EQ(minute_counts(), counts);
  }
}

TEST(KeepAlive, AsksAfterAMinuteWithoutCommands) {
  Bench bench(16, Identity(2, 1));
  const auto pass = [&](std::chrono::seconds time) {
    EXPECT_TRUE(WaitFor([&] { return bench.clock.Sleepers() == 1; }));
    bench.clock.Advance(time);
    EXPECT_TRUE(WaitFor([&] { return bench.clock.Sleepers() == 1; }));
  };
  pass(59s);
  bench.driver->SetDigOutput(1);
  pass(59s);
  EXPECT_EQ(bench.device->Story(), "#2");
  bench.clock.Advance(1s);
  EXPECT_TRUE(WaitFor([&] { return bench.device->Story() == "#0"; }));
}

TEST(Sleep, StopsTheStreamsAndGivesTheSettingsBack) {
  for (const bool query_fails : {false, true}) {
    Bench bench(17, Identity(4, 1));
    bench.block.adc_rate_code = 4;
    bench.driver->PutInfo(bench.block);
    bench.driver->Start(Side::kAdc);
    bench.device->Story();
    bench.device->fails = [=](const Block& command) { return query_fails && At(command, 0) == 0; };
    bench.driver->Sleep();
    const int counter = bench.driver->GetData().change_counter;
    EXPECT_EQ(bench.driver->Start(Side::kAdc), status::kAsleep);
    EXPECT_THAT(bench.device->Story(), testing::StartsWith("0,FF FF,FF adc- 0,0"));
    bench.Fail(false);
    bench.driver->Wake();
    EXPECT_EQ(At(bench.Last(), 188), query_fails ? 2u : 4u);
    ExpectFields(bench.driver->GetData(), {{10, 2, 0}, {884, 2, counter + 1u}});
  }
}

TEST(StartUp, ThatFailsCyclesOnlyRinnasPort) {
  for (const Family& family : Families()) {
    const auto device = std::make_shared<ScriptedDevice>(Fields());
    device->fails = [](const Block&) { return true; };
    EXPECT_EQ(family.make_driver(device, platform::SystemClock())->StartUp(), 0x460000u);
    EXPECT_EQ(device->port_cycles, family.type == 18) << family.name;
  }
}

TEST(Products, AreTypeCodesUnlessTheRegistrySaysOtherwise) {
  EXPECT_STREQ(FamilyOfProduct(18)->name, "Tika");
  EXPECT_EQ(FamilyOfProduct(0x1A4), nullptr);
  const platform::RegistryKey key(platform::Hive::kCurrentUser, "SOFTWARE\\QEL\\Qelora\\UsbProducts");
  key.Write("01A4", "Tezo");
  key.Write("0012", "Tura");
  EXPECT_STREQ(FamilyOfProduct(0x1A4)->name, "Tezo");
  EXPECT_STREQ(FamilyOfProduct(18)->name, "Tura");
}

TEST(Adapter, SetsTheAttenuatorThatAModuleHasWithoutCountingAChange) {
  const struct {
    int type;
    Fields identity;
    bool runs;
    double wanted;
    qxadc::Status status;
    std::uint64_t code;
    double factor;
  } cases[] = {
      {9, Identity(2, 1), true, 0.25, qxadc::kOk, 0x4000, 0.25},
      {9, Identity(2, 1), false, 1, qxadc::kOk, 0xFFFF, 65535 / 65536.0},
      {9, Identity(2, 1) + Fields{{12, 2, 0}}, false, 0.25, qxadc::kNotSupported, 0xFFFF, 1},
      {14, Identity(8, 1, 3, 2), false, 0, qxadc::kOk, 0, 0},
      {14, Identity(8, 1, 3, 2), true, 0, qxadc::kNotSupported, 0xFFFF, 65535 / 65536.0},
      {15, Identity(2, 1), true, 0.1, qxadc::kOk, 6554, 6554 / 65536.0},
      {15, Identity(2, 1, 3, 2), true, 0.25, qxadc::kOk, 1, 0.1},
      {16, Identity(2, 1), false, 0.25, qxadc::kNotSupported, 0, 1},
  };
  for (const auto& [type, identity, runs, wanted, status, code, factor] : cases) {
    SCOPED_TRACE(testing::Message() << type << " to " << wanted);
    const Bench bench(type, identity);
    DriverModule module(bench.driver);
    if (runs) module.Start(Side::kAdc);
    DeviceInfoBlock block = module.GetData();
    block.attenuation[0] = wanted;
    EXPECT_EQ(module.PutData(block), status);
    EXPECT_EQ(At(bench.Last(), 168), code);
    EXPECT_EQ(+module.GetData().attenuation[0], factor);
    ExpectFields(module.GetData(), {{10, 2, runs}, {884, 2, block.change_counter}});
  }
}

/// What a module does although its answer is no use.
void Refuse(const Bench<>& bench) {
  bench.device->answer = [](const Block&) { return With({{0, 2, 0xFFFF}}); };
}

TEST(Adapter, AnOutputWithoutAnAnswerIsToldAgainAndGetsNoLouder) {
  for (const int type : {9, 14, 15}) {
    SCOPED_TRACE(type);
    const Bench bench(type, Identity(2, 1));
    const auto usual = bench.device->answer;
    DriverModule module(bench.driver);
    const auto attenuate = [&](double factor) {
      DeviceInfoBlock block = module.GetData();
      block.attenuation[0] = factor;
      return module.PutData(block);
    };
    ASSERT_EQ(attenuate(0.25), qxadc::kOk);
    Refuse(bench);
    EXPECT_EQ(attenuate(1), 0x150000);
    EXPECT_EQ(At(bench.Last(), 168), 0xFFFFu);
    bench.device->answer = usual;
    EXPECT_EQ(attenuate(0.25), qxadc::kOk);
    EXPECT_EQ(At(bench.Last(), 168), 0x4000u) << "the module has the other one";

    Refuse(bench);
    EXPECT_NE(attenuate(0.125), qxadc::kOk);
    bench.device->answer = usual;
    DeviceInfoBlock block = module.GetData();
    block.gain_code[0] = 1;
    EXPECT_EQ(module.PutInfo(block), qxadc::kOk);
    EXPECT_EQ(At(bench.Last(), 168), 0x2000u) << "anybody's settings turn it up again";
  }
}

TEST(Adapter, WhatTheModuleMayHaveDoneIsUndoneBeforeItIsAskedForItsState) {
  for (const int type : {9, 14, 17}) {
    SCOPED_TRACE(type);
    const Bench bench(type, Identity(2, 1));
    const auto usual = bench.device->answer;
    DriverModule module(bench.driver);
    Refuse(bench);
    DeviceInfoBlock wanted = module.GetData();
    wanted.gain_code[0] = 2;
    EXPECT_NE(module.PutInfo(wanted), qxadc::kOk);
    EXPECT_NE(module.WriteDigitalPort(5, 0), qxadc::kOk);
    EXPECT_TRUE(module.IsInDoubt());
    // From now on it tells what it was told last.
    Block told = bench.Last();
    bench.device->answer = [&](const Block& command) {
      if (At(command, 0) != 0) told = command;
      return usual(With({{0, 2, At(command, 0)}}, told));
    };
    EXPECT_EQ(module.GetInfo(), qxadc::kOk);
    EXPECT_FALSE(module.IsInDoubt());
    ExpectFields(told, {{220, 4, 0}, {40, 2, 0}});
    ExpectFields(module.GetData(), {{1104, 4, 0}, {28, 2, 0}});
  }
}

TEST(Adapter, AStopThatIsNotHeardFailsAndIsSentAgain) {
  for (const Family& family : Families()) {
    if (family.type == 12) continue;
    SCOPED_TRACE(family.name);
    const Bench bench(family.type, Identity(2, 1));
    DriverModule module(bench.driver);
    ASSERT_EQ(module.Start(Side::kDac) | module.Start(Side::kAdc), qxadc::kOk);
    const int counter = module.GetData().change_counter;
    bench.Fail();
    EXPECT_NE(module.Stop(Side::kDac), qxadc::kOk);
    EXPECT_EQ(module.GetData().change_counter, counter + 1) << "a reader would take more for a restart of the ADC";
    bench.Fail(false);
    bench.device->Story();
    EXPECT_EQ(module.Stop(Side::kDac), qxadc::kOk);
    EXPECT_THAT(bench.device->Story(), testing::HasSubstr(",FF"));
    EXPECT_EQ(module.Stop(Side::kDac), qxadc::kOk);
    EXPECT_EQ(bench.device->Story(), "");
  }
}

TEST(Adapter, SendsOnlyCodesThatTravelAndForgetsThoseThatDidNot) {
  const Bench bench(18, Identity(32, 1));
  DriverModule module(bench.driver);
  const auto set_gain = [&](int input) {
    DeviceInfoBlock wanted = module.GetData();
    wanted.gain_code[input] = 2;
    return module.PutInfo(qxadc::WithSettings(18, module.GetData(), wanted));
  };
  EXPECT_EQ(set_gain(16), qxadc::kOk);
  EXPECT_EQ(bench.device->Story(), "");
  EXPECT_EQ(+module.GetData().gain[16], 1);
  bench.Fail();
  EXPECT_EQ(set_gain(15), 0x560000);
  EXPECT_EQ(+module.GetData().gain[15], 1);
  bench.Fail(false);
  EXPECT_EQ(set_gain(15), qxadc::kOk);
  EXPECT_EQ(+module.GetData().gain[15], 4);
  bench.Reply({{20, 4, 1}, {70, 2, 1}});
  module.GetInfo();
  EXPECT_EQ(+module.GetData().gain[15], 2);
}

TEST(Adapter, APreamplifierThatTheModuleLacksChangesNothing) {
  const Bench bench(18, Identity(32, 1));
  DriverModule module(bench.driver);
  const DeviceInfoBlock before = module.GetData();
  DeviceInfoBlock wanted = before;
  wanted.preamplifier_code[0] = 2;
  EXPECT_EQ(module.PutInfo(qxadc::WithSettings(18, before, wanted)), qxadc::kOk);
  EXPECT_EQ(bench.device->Story(), "");
  EXPECT_EQ(+module.GetData().change_counter, +before.change_counter) << "a move would restart the server's modules";
}

TEST(Adapter, KeepsAPreamplifierThatTheModulesAnswersDoNotTell) {
  for (const int type : {9, 10, 14, 15, 16, 17}) {
    const Bench bench(type, Identity(8, 1));
    DriverModule module(bench.driver);
    DeviceInfoBlock wanted = module.GetData();
    wanted.preamplifier_code[0] = 2;
    EXPECT_EQ(module.PutInfo(qxadc::WithSettings(type, module.GetData(), wanted)), qxadc::kOk);
    EXPECT_EQ(+module.GetData().preamplifier_gain[0], 4) << type;
    EXPECT_EQ(module.GetInfo(), qxadc::kOk);
    EXPECT_EQ(+module.GetData().preamplifier_gain[0], 4) << type;
  }
}

TEST(Adapter, FollowsANervaThatGoesOverToOtherRateCodes) {
  const Bench bench(12, Identity(1, 0));
  DriverModule module(bench.driver);
  for (const auto& [mode, rate_hz] : {std::pair{0, 250e3}, {36, 10e3}, {0, 250e3}}) {
    bench.Reply({{20, 4, 1}, {186, 2, static_cast<std::uint64_t>(mode)}, {188, 2, 320}});
    ASSERT_EQ(module.GetInfo(), qxadc::kOk);
    EXPECT_EQ(+module.GetData().adc_rate_hz, rate_hz) << mode;
  }
}

TEST(Adapter, StartsBothRingsOnOneTickWithShortTransfers) {
  const Bench bench(10, Identity(1, 1));
  DriverModule module(bench.driver);
  DeviceInfoBlock wanted = module.GetData();
  wanted.adc_rate_code = 3840;
  ASSERT_EQ(module.PutInfo(wanted), qxadc::kOk);
  bench.device->Story();
  module.Start(Side::kAdc);
  EXPECT_EQ(bench.device->Next(Pipe::kAdc).size(), 4 * 512u);  // 40 ms at 25 kHz
  module.Start(Side::kDac);
  EXPECT_EQ(bench.device->Story(), "adc+ 1,0 adc- FF,0 0,0 dac+ 0,1 adc+ 1,1");
  // This family's DAC runs on, so it has to start anew with the ADC.
  module.Stop(Side::kAdc);
  EXPECT_TRUE(module.GetData().dac_running);
  module.Start(Side::kAdc);
  EXPECT_EQ(bench.device->Story(), "adc- FF,0 0,0 0,FF dac- FF,0 0,0 dac+ 0,1 adc+ 1,1");
}

TEST(Adapter, ShowsWholeFramesAndNoPauseWhenItStartsAStreamAnew) {
  const Bench bench(16, Identity(4, 1));
  DriverModule module(bench.driver);
  module.Start(Side::kDac);
  module.Start(Side::kAdc);
  bench.device->fails = [&](const Block&) {
    ExpectFields(module.GetData(), {{10, 2, 1}, {1048, 4, 1}});
    return false;
  };
  DeviceInfoBlock block = module.GetData();
  block.adc_channel_mask = 7;
  bench.device->Story();
  ASSERT_EQ(module.PutInfo(block), qxadc::kOk);
  EXPECT_THAT(bench.device->Story(), testing::EndsWith("adc- 0,0 0,0 0,1 dac+ adc+ 1,1"));
  bench.Fail(false);
  bench.device->Feed(With({{504, 8, 1}}));
  EXPECT_EQ(module.GetData().adc_position, 156);  // 26 frames of the block's 160 words
}

TEST(Adapter, ShowsWholeFramesWhateverTheNumberOfTheFirstBlock) {
  for (const std::uint64_t first : {0, 1}) {
    const Bench bench(10, Identity(16, 1));
    DriverModule module(bench.driver);
    ASSERT_EQ(module.Start(Side::kAdc), qxadc::kOk);
    for (std::uint64_t number = first; module.GetData().adc_position == 0; ++number) {
      bench.device->Feed(With({{504, 8, number}}));
    }
    EXPECT_EQ(module.GetData().adc_position % 16, 0) << first;
  }
}

TEST(Adapter, KeepsTheStartTimeAndARawReplyApartFromOtherSettings) {
  const Bench bench(14, Identity(8, 1));
  DriverModule module(bench.driver);
  DeviceInfoBlock block = module.GetData();
  block.icp_mask = 5;
  module.PutInfo(block);
  module.Send(With<qxadc::CardCommand>({{0, 2, 264}}));
  block.start_time = 1234;
  block.attenuation[0] = 0.5;
  ASSERT_EQ(module.PutData(block), qxadc::kOk);
  qxadc::CardCommand reply;
  ASSERT_EQ(module.Receive(reply), qxadc::kOk);
  EXPECT_EQ(At(reply, 0), 264u);
  module.Start(Side::kAdc);
  ExpectFields(bench.Last(), {{4, 2, 1}, {28, 4, 5}, {168, 2, 0x8000}, {284, 4, 1234}});
}

}  // namespace
}  // namespace qelora::drivers::usb
