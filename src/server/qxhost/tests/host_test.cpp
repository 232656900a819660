#include <gtest/gtest.h>
#include <unistd.h>

#include <latch>

#include "server/qxhost/rack.h"
#include "simulator/rig_file.h"
#include "simulator/simulated_module.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::qxhost {
namespace {

/// Stays inside a raw command until it is let go.
struct SlowModule : simulator::SimulatedModule {
  using SimulatedModule::SimulatedModule;

  qxadc::Status Send(const qxadc::CardCommand&) override {
    entered.count_down();
    let_go.wait();
    return qxadc::kOk;
  }

  std::latch entered{1};
  std::latch let_go{1};
};

TEST(Rack, PositionsArePublishedWhileACommandHangs) {
  constexpr qxadc::Address kAddress{15, 0};
  const auto module = std::make_shared<SlowModule>(simulator::ParseRig(test::RigText({{.inputs = {test::Ramp()}}}))[0]);
  Rack rack;
  ASSERT_TRUE(rack.Plug(kAddress, 1, module));
  const auto table =
      qxadc::SharedMemory::Map(platform::FileDescriptor(::dup(rack.TableDescriptor())), sizeof(qxadc::ModuleTable));
  const auto frames = [&] { return table->As<qxadc::ModuleTable>()->Read(kAddress)->block.flag; };
  rack.Find(kAddress)->Serve({.operation = qxadc::Operation::kStart}, 1);

  const std::jthread caller([&] { rack.Find(kAddress)->Serve({.operation = qxadc::Operation::kSend}, 2); });
  module->entered.wait();
  const std::int64_t before = frames();
  EXPECT_TRUE(test::WaitFor([&] { return frames() > before + 1000; }));
  module->let_go.count_down();
}

TEST(Rack, WhatADeadUserHasSwitchedOnGoesOffAndNothingElse) {
  using qxadc::Operation;
  constexpr qxadc::Address kAddress{6, 0};
  const auto module =
      std::make_shared<simulator::SimulatedModule>(simulator::ParseRig(test::RigText({{.type = kAddress.type}}))[0]);
  Rack rack;
  ASSERT_TRUE(rack.Plug(kAddress, 1, module));
  const auto hosted = rack.Find(kAddress);
  const auto change = [&](UserId user, Operation operation, auto edit) {
    qxadc::DeviceInfoBlock block = module->GetData();
    edit(block);
    EXPECT_EQ(hosted->Serve({.operation = operation, .block = block}, user).status, qxadc::kOk);
  };
  const auto raise = [&](UserId user, std::uint32_t lines) {
    change(user, Operation::kWriteDigitalPort, [=](auto& block) { block.digital_output |= lines; });
  };
  const auto start_pwm = [&](UserId user, int channel) {
    change(user, Operation::kPutData, [=](auto& block) { block.pwm.running[channel] = 1; });
  };
  raise(1, 0b0011);
  raise(2, 0b0101);
  raise(3, 0b1000);
  start_pwm(1, 0);
  start_pwm(2, 1);
  hosted->KeepSwitched(3);
  for (const UserId user : {1, 3}) hosted->Forget(user);
  const qxadc::DeviceInfoBlock left = module->GetData();
  EXPECT_EQ(left.digital_output, 0b1100u);
  EXPECT_EQ(std::to_array(left.pwm.running), (std::array{0, 1, 0}));
}

TEST(Rack, AProgramOwnsALineUntilItSwitchesItOffOrEndsWhateverOthersDo) {
  constexpr qxadc::Address kAddress{6, 0};
  const auto module =
      std::make_shared<simulator::SimulatedModule>(simulator::ParseRig(test::RigText({{.type = kAddress.type}}))[0]);
  Rack rack;
  ASSERT_TRUE(rack.Plug(kAddress, 1, module));
  const auto table =
      qxadc::SharedMemory::Map(platform::FileDescriptor(::dup(rack.TableDescriptor())), sizeof(qxadc::ModuleTable));
  constexpr UserId kPerson = 9;
  const auto owned_after = [&](UserId user, std::uint32_t outputs) {
    qxadc::DeviceInfoBlock block = module->GetData();
    block.digital_output = outputs;
    rack.Find(kAddress)->Serve(
        {.operation = qxadc::Operation::kWriteDigitalPort, .leaves_nothing_on = user != kPerson, .block = block}, user);
    return table->As<qxadc::ModuleTable>()->Read(kAddress)->owned_lines;
  };
  EXPECT_EQ(owned_after(kPerson, 0b100), 0u);
  EXPECT_EQ(owned_after(1, 0b101), 0b001u);
  EXPECT_EQ(owned_after(2, 0b111), 0b011u);
  EXPECT_EQ(owned_after(kPerson, 0b100), 0b011u);
  EXPECT_EQ(owned_after(kPerson, 0b111), 0b011u);
  EXPECT_EQ(owned_after(1, 0b110), 0b010u);
  rack.Find(kAddress)->Forget(2);
  EXPECT_EQ(module->GetData().digital_output, 0b100u) << "the person had put it back for that program";
  EXPECT_EQ(owned_after(kPerson, 0b000), 0u);
}

/// The same in a stop.
struct ModuleSlowToStop : SlowModule {
  using SlowModule::SlowModule;

  qxadc::Status Stop(qxadc::Side) override { return Send({}); }
  void GiveUpAnswer() override { ++given_up; }

  std::atomic<int> given_up = 0;
};

TEST(Rack, TheStopOfADeadUserIsGivenUpOnlyForOneThatHasLeftAnOutputOn) {
  constexpr qxadc::Address kAddress{15, 0};
  const auto module =
      std::make_shared<ModuleSlowToStop>(simulator::ParseRig(test::RigText({{.inputs = {test::Ramp()}}}))[0]);
  Rack rack;
  ASSERT_TRUE(rack.Plug(kAddress, 1, module));
  const auto hosted = rack.Find(kAddress);
  qxadc::DeviceInfoBlock block = module->GetData();
  block.digital_output = 1;
  hosted->Serve({.operation = qxadc::Operation::kWriteDigitalPort, .block = block}, 3);
  hosted->Serve({.operation = qxadc::Operation::kStart}, 1);
  const std::jthread first([&] { hosted->Forget(1); });
  module->entered.wait();
  const std::jthread second([&] { hosted->Forget(2); });
  test::RunEventsFor(std::chrono::milliseconds(300));
  EXPECT_EQ(module->given_up, 0);
  const std::jthread third([&] { hosted->Forget(3); });
  EXPECT_TRUE(test::WaitFor([&] { return module->given_up > 0; }));
  module->let_go.count_down();
}

TEST(Rack, ALineGoesOffThoughAnotherUserHasExclusiveAccess) {
  using qxadc::Operation;
  constexpr qxadc::Address kAddress{6, 0};
  const auto module =
      std::make_shared<simulator::SimulatedModule>(simulator::ParseRig(test::RigText({{.type = kAddress.type}}))[0]);
  Rack rack;
  ASSERT_TRUE(rack.Plug(kAddress, 1, module));
  const auto hosted = rack.Find(kAddress);
  const auto write = [&](std::uint32_t lines) {
    qxadc::DeviceInfoBlock block = module->GetData();
    block.digital_output = lines;
    return hosted->Serve({.operation = Operation::kWriteDigitalPort, .block = block}, 1).status;
  };
  ASSERT_EQ(write(0b11), qxadc::kOk);
  hosted->Serve({.operation = Operation::kTakeExclusive}, 2);
  EXPECT_EQ(write(0b10), qxadc::kOk);
  EXPECT_EQ(write(0b11), qxadc::kBusy);
  EXPECT_EQ(module->GetData().digital_output, 0b10u);
}

void LoseLinkForAMoment(simulator::SimulatedModule& module, HostedModule& hosted) {
  simulator::Surroundings surroundings;
  surroundings.link_lost = true;
  module.SetSurroundings(surroundings);
  hosted.Publish();
  surroundings.link_lost = false;
  module.SetSurroundings(surroundings);
}

TEST(Rack, WhatWasOnWhenItsLinkWasLostGoesOffWhenThatIsBackAndWhatIsSwitchedOnThenStaysOn) {
  using qxadc::Operation;
  constexpr qxadc::Address kAddress{17, 0};
  const auto module = std::make_shared<simulator::SimulatedModule>(
      simulator::ParseRig(test::RigText({{.type = kAddress.type, .more_keys = R"("network": "ready")"}}))[0]);
  Rack rack;
  ASSERT_TRUE(rack.Plug(kAddress, 1, module));
  const auto hosted = rack.Find(kAddress);
  const auto is_on = [&] {
    const qxadc::DeviceInfoBlock block = module->GetData();
    return block.digital_output != 0 || block.pwm.running[1] != 0;
  };
  const auto switch_on = [&](Operation operation) {
    qxadc::DeviceInfoBlock block = module->GetData();
    if (operation == Operation::kPutData) block.pwm.running[1] = 1;
    if (operation == Operation::kWriteDigitalPort) block.digital_output = 1;
    ASSERT_EQ(hosted->Serve({.operation = operation, .block = block}, 1).status, qxadc::kOk);
  };
  for (const Operation operation : {Operation::kPutData, Operation::kWriteDigitalPort}) {
    switch_on(operation);
    LoseLinkForAMoment(*module, *hosted);
    EXPECT_TRUE(test::WaitFor([&] { return !is_on(); }));
  }
  for (const Operation operation : {Operation::kWriteDigitalPort, Operation::kPutData}) {
    switch_on(operation);
    LoseLinkForAMoment(*module, *hosted);
    switch_on(operation);
    test::RunEventsFor(std::chrono::milliseconds(1500));
    EXPECT_TRUE(is_on());
    hosted->SwitchAllOff();
  }
}

struct ModuleThatKeepsItsLines : simulator::SimulatedModule {
  using SimulatedModule::SimulatedModule;

  qxadc::Status WriteDigitalPort(std::uint32_t output, std::uint32_t output_enable) override {
    return keeps_them ? qxadc::kNoReply : SimulatedModule::WriteDigitalPort(output, output_enable);
  }

  std::atomic<bool> keeps_them = false;
};

TEST(Rack, ARequestEndsThoughItsModuleDoesNotSwitchOffWhatWasOnWhenItsLinkWasLost) {
  constexpr qxadc::Address kAddress{17, 0};
  const auto module = std::make_shared<ModuleThatKeepsItsLines>(
      simulator::ParseRig(test::RigText({{.type = kAddress.type, .more_keys = R"("network": "ready")"}}))[0]);
  Rack rack;
  ASSERT_TRUE(rack.Plug(kAddress, 1, module));
  const auto table =
      qxadc::SharedMemory::Map(platform::FileDescriptor(::dup(rack.TableDescriptor())), sizeof(qxadc::ModuleTable));
  const auto write_lines = [&](std::uint32_t lines) {
    const auto state = table->As<qxadc::ModuleTable>()->Read(kAddress);
    qxadc::DeviceInfoBlock block = state->block;
    block.digital_output = lines;
    return rack.Find(kAddress)->Serve(
        {.operation = qxadc::Operation::kWriteDigitalPort, .revision = state->revision, .block = block}, 1);
  };
  ASSERT_EQ(write_lines(1).status, qxadc::kOk);
  module->keeps_them = true;
  LoseLinkForAMoment(*module, *rack.Find(kAddress));
  EXPECT_TRUE(test::WaitFor([&] { return !write_lines(0).stale; }));
  module->keeps_them = false;
  EXPECT_TRUE(test::WaitFor([&] { return module->GetData().digital_output == 0; }));
}

TEST(DacWatchdog, IsArmedByTheFirstSignAndTripsOnceAfterTwoSecondsOrHalfALap) {
  using namespace std::chrono_literals;
  const auto start = std::chrono::steady_clock::now();
  for (const auto& [outputs, patience] : {std::pair{1, 2000ms}, {4, 656ms}}) {
    qxadc::DeviceInfoBlock block{};
    block.dac_ring_words = qxadc::kRingWords;
    block.dac_running = 1;
    block.dac_rate_hz = 100'000;
    block.dac_sample_words = 2;
    block.dac_channel_count = outputs;
    qxadc::ModuleTable::SignOfLife sign = start;  // Of the place's former module.
    DacWatchdog watchdog(sign);
    EXPECT_FALSE(watchdog.Trips(block, start + 1h));
    sign = start;
    EXPECT_FALSE(watchdog.Trips(block, start + patience - 1ms));
    EXPECT_TRUE(watchdog.Trips(block, start + patience));
    EXPECT_FALSE(watchdog.Trips(block, start + 1h));
  }
}

TEST(Rack, TheWatchdogSilencesADacWhileACommandHangsAndThenStopsItDespiteExclusiveAccess) {
  using qxadc::Operation, qxadc::Side;
  constexpr qxadc::Address kAddress{qxadc::kTypeOffsetBinary, 0};
  const auto module = std::make_shared<SlowModule>(
      simulator::ParseRig(test::RigText({{.type = kAddress.type, .dac_outputs = 1, .dac_rate_hz = 1e6}}))[0]);
  Rack rack;
  ASSERT_TRUE(rack.Plug(kAddress, 1, module));
  const auto hosted = rack.Find(kAddress);
  const auto table =
      qxadc::SharedMemory::Map(platform::FileDescriptor(::dup(rack.TableDescriptor())), sizeof(qxadc::ModuleTable));
  const auto give_sign = [&] { return table->As<qxadc::ModuleTable>()->GiveSignOfLife(kAddress); };
  const std::span ring(module->Buffer(Side::kDac).As<std::int16_t>(), qxadc::kRingWords);

  // A sign from before the start does not count, so the ring is played in a circle.
  ASSERT_TRUE(give_sign());
  hosted->Serve({.operation = Operation::kStart, .side = Side::kDac}, 1);
  test::RunEventsFor(std::chrono::milliseconds(700));
  EXPECT_EQ(ring.back(), 0);

  hosted->Serve({.operation = Operation::kTakeExclusive}, 2);
  const std::jthread caller([&] { hosted->Serve({.operation = Operation::kSend}, 2); });
  module->entered.wait();
  give_sign();
  EXPECT_TRUE(test::WaitFor([&] { return std::atomic_ref(ring.back()) == INT16_MIN; }));
  module->let_go.count_down();
  EXPECT_TRUE(test::WaitFor([&] { return module->GetData().dac_running == 0; }));
}

}  // namespace
}  // namespace qelora::qxhost
