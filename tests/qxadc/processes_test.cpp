#include <gmock/gmock.h>

#include <QFile>
#include <csignal>
#include <future>
#include <list>
#include <numbers>

#include "helpers.h"
#include "platform/event_log.h"
#include "platform/folders.h"
#include "platform/named_mutex.h"
#include "platform/window.h"
#include "qxadc/device_change.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/suspend.h"

namespace qelora::qxadc {
namespace {

using namespace std::chrono_literals;

int Ask(test::Process& peer, const QString& command) {
  peer.WriteLine(command);
  bool answered = false;
  const int status = peer.ReadLine().toInt(&answered);
  return answered ? status : -1;
}

std::int64_t Frames() {
  return Get(QxGetDataExt).flag;
}

bool StreamAdvances(int frames) {
  const std::int64_t end = Frames() + frames;
  return test::WaitFor([&] { return Frames() >= end; });
}

std::span<const std::int16_t> AdcRing() {
  std::int16_t* ring = nullptr;
  int words = 0;
  EXPECT_EQ(QxGetBufferADC(kType, 0, &ring, &words), kOk);
  return {ring, static_cast<std::size_t>(words)};
}

pid_t Host() {
  return static_cast<pid_t>(test::ProcessesInHome("qxhost").value(0, INT_MAX));
}

TEST(Processes, OneWritesASineAndAnotherReadsItOnTheLoop) {
  const test::Rig rig({.inputs = {test::Loop(0, 1, 0.002)}, .dac_outputs = 1});
  test::Process writer("module_peer");
  ASSERT_EQ(Ask(writer, "sine 256 20000"), kOk);
  const auto ring = AdcRing();
  const auto written = [](std::int64_t n) { return n < 50 ? 0 : 20000 * std::sin((n - 50) * std::numbers::pi / 32); };
  ASSERT_EQ(AdcStartDac(kType, 0), kOk);
  ASSERT_EQ(AdcStart(kType, 0), kOk);
  ASSERT_TRUE(StreamAdvances(2000));
  for (int n = 0; n < 2000; ++n) ASSERT_NEAR(ring[n], written(n), 0.5) << n;

  const int counter = Get(AdcGetModify);
  ASSERT_EQ(Ask(writer, "attenuate 0.5"), kOk);
  const std::int64_t halved = Frames() + 51;
  ASSERT_TRUE(StreamAdvances(2000));
  for (auto n = halved; n < halved + 1000; ++n) ASSERT_NEAR(ring[n % kRingWords], written(n) / 2, 0.75) << n;
  EXPECT_EQ(Get(QxGetAttenDAC, 0), 0.5);
  EXPECT_EQ(Get(AdcGetModify), counter);
}

TEST(Processes, ARampIsUnbrokenAcrossWrapsAndAStoppedHost) {
  constexpr int kChannels = 3;  // The ring ends in the middle of a frame.
  const test::Rig rig({.rate_hz = 250'000, .inputs = QStringList(kChannels, test::Ramp())});
  const auto ring = AdcRing();
  const auto started = std::chrono::steady_clock::now();
  ASSERT_EQ(AdcStart(kType, 0), kOk);
  std::int64_t read = 0;
  std::int64_t breaks = 0;
  const auto read_up_to = [&](std::int64_t words) {
    return test::WaitFor([&] {
      const DeviceInfoBlock block = Get(QxGetDataExt);
      const std::int64_t first = read;
      std::int64_t wrong = 0;
      for (; read < block.flag * kChannels; ++read) wrong += ring[read % kRingWords] != read / kChannels % 32768;
      // On a loaded machine this reader may itself fall a ring behind, which is no fault of the stream.
      if (Frames() * kChannels - first < kRingWords * 3 / 4) breaks += wrong;
      breaks += block.adc_position != read % kRingWords;
      return read >= words;
    });
  };
  const pid_t host = Host();
  ASSERT_TRUE(read_up_to(kRingWords - 100'000));

  ASSERT_TRUE(test::Suspend(host));
  test::RunEventsFor(200ms);
  EXPECT_TRUE(read_up_to(0));  // Reading does not wait for the host.
  ::kill(host, SIGCONT);

  ASSERT_TRUE(read_up_to(2 * kRingWords + 1000));
  EXPECT_EQ(breaks, 0);
  EXPECT_GE(std::chrono::steady_clock::now() - started, read / kChannels * 4us);
}

TEST(Processes, AKilledHolderFreesExclusiveAccessAndTheStreamRunsOn) {
  const test::Rig rig({.inputs = {test::Ramp()}});
  ASSERT_EQ(QxOpen(kType, 0), kOk);
  ASSERT_EQ(AdcStart(kType, 0), kOk);
  const int counter = Get(AdcGetModify);
  test::Process holder("module_peer");
  ASSERT_EQ(Ask(holder, "exclusive"), kOk);
  EXPECT_EQ(QxExclusive1Open(kType, 0), kBusy);
  EXPECT_EQ(QxExclusive1Close(kType, 0), kBusy);
  EXPECT_EQ(AdcStop(kType, 0), kBusy);
  EXPECT_TRUE(Get(QxGetInfo).exclusive);

  holder.Kill();
  EXPECT_TRUE(test::WaitFor([] { return QxExclusive1Open(kType, 0) == kOk; }));
  EXPECT_TRUE(StreamAdvances(1000));
  EXPECT_EQ(Get(AdcGetModify), counter);
}

TEST(Processes, TheLastCloseGivesUpExclusiveAccess) {
  const test::Rig rig({.inputs = {test::Ramp()}});
  test::Process other("module_peer");
  EXPECT_EQ(QxClose(kType, 0), kOk);
  for (int open = 0; open < 2; ++open) ASSERT_EQ(QxOpen(kType, 0), kOk);
  ASSERT_EQ(QxExclusive1Open(kType, 0), kOk);
  QxClose(kType, 0);
  EXPECT_EQ(Ask(other, "exclusive"), kBusy);
  QxClose(kType, 0);
  EXPECT_EQ(Ask(other, "exclusive"), kOk);
}

TEST(Processes, AStreamStopsWithTheProcessThatStartedIt) {
  const test::Rig rig({.inputs = {test::Ramp()}});
  test::Process starter("module_peer");
  ASSERT_EQ(Ask(starter, "start"), kOk);
  EXPECT_EQ(Get(AdcGetStart), 1);
  starter.Kill();
  EXPECT_TRUE(test::WaitFor([] { return Get(AdcGetStart) == 0; }));
}

TEST(Processes, NeitherExclusiveAccessNorAStreamsStarterOutlastsALostLink) {
  const auto module = [](const QString& link) {
    return test::RigModule{.inputs = {test::Ramp()}, .more_keys = R"("network": ")" + link + '"'};
  };
  const test::Rig rig(module("ready"));
  ASSERT_EQ(QxOpen(kType, 0), kOk);
  ASSERT_EQ(AdcStart(kType, 0), kOk);
  ASSERT_EQ(QxExclusive1Open(kType, 0), kOk);
  rig.Rewrite(module("lost"));
  ASSERT_TRUE(test::WaitFor([] { return QxnetGetReady(kType, 0) == kLinkCommandLost; }));
  QxClose(kType, 0);
  rig.Rewrite(module("ready"));
  ASSERT_TRUE(test::WaitFor([] { return QxnetGetReady(kType, 0) == kLinkReady; }));

  test::Process next("module_peer");
  ASSERT_EQ(Ask(next, "start"), kOk);
  next.Kill();
  EXPECT_TRUE(test::WaitFor([] { return Get(AdcGetStart) == 0; }));
}

TEST(Processes, OneThatStallsWhileStartingTheHostKeepsNobodyFromIt) {
  const test::Rig rig({.inputs = {test::Ramp()}});
  ASSERT_EQ(QxOpen(kType, 0), kOk);
  const auto turn = platform::NamedMutex::TryLock("QxHostStart");
  ASSERT_TRUE(turn);
  test::Process other("module_peer");
  EXPECT_EQ(Ask(other, "open"), kOk);
}

TEST(Processes, AfterTheHostsDeathCallsFailUntilTheNextOpen) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  ASSERT_EQ(QxOpen(kType, 0), kOk);
  const auto old_ring = AdcRing();
  ASSERT_EQ(AdcStart(kType, 0), kOk);
  ASSERT_TRUE(StreamAdvances(1));
  const pid_t host = Host();

  ASSERT_TRUE(test::Suspend(host));
  auto pending = std::async(std::launch::async, AdcStop, kType, 0);
  EXPECT_EQ(pending.wait_for(50ms), std::future_status::timeout);
  DeviceInfoBlock block;
  EXPECT_EQ(QxGetDataExt(kType, 0, &block), kOk);  // Not behind the other thread's call.
  ::kill(host, SIGKILL);
  EXPECT_EQ(pending.get(), kNotReady);
  EXPECT_EQ(QxGetDataExt(kType, 0, &block), kNotReady);
  EXPECT_EQ(AdcStart(kType, 0), kNotReady);
  EXPECT_EQ(old_ring[0], 3277);

  test::Process other("module_peer");
  ASSERT_EQ(Ask(other, "open"), kOk);
  EXPECT_NE(Host(), host);
  EXPECT_EQ(QxGetDataExt(kType, 0, &block), kNotReady);  // This process's rings are the dead host's.
  ASSERT_EQ(QxOpen(kType, 0), kOk);
  ASSERT_EQ(AdcStart(kType, 0), kOk);
  EXPECT_TRUE(StreamAdvances(1000));
}

TEST(Processes, UsersWhoComeTogetherShareOneHostThatEndsWithTheLast) {
  const test::Rig rig({.inputs = {test::Ramp()}});
  std::list<test::Process> users;
  for (int i = 0; i < 10; ++i) users.emplace_back("module_peer");
  for (test::Process& user : users) user.WriteLine("open");
  for (test::Process& user : users) EXPECT_EQ(user.ReadLine(), "0");
  EXPECT_EQ(test::ProcessesInHome("qxhost").size(), 1);

  for (int i = 0; i < 10; ++i) {  // Each finds the host just ending.
    users.emplace_back("module_peer");
    while (users.size() > 1) users.pop_front();
    EXPECT_EQ(Ask(users.back(), "open"), kOk);
  }
  users.clear();
  EXPECT_TRUE(test::WaitFor([] { return test::ProcessesInHome("qxhost").isEmpty(); }));
  EXPECT_FALSE(QFile::exists(platform::RuntimePath("QxHost.socket")));
}

TEST(Processes, TheHostFollowsTheRigFile) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  std::vector<DeviceChange> notices;
  const platform::Window window("listener", [&](const platform::Message& message) {
    if (message.id == kDeviceChangeMessage) notices.push_back(static_cast<DeviceChange>(message.wparam));
    return 0;
  });
  ASSERT_EQ(QxOpen(kType, 0), kOk);
  const auto ring = AdcRing();
  ASSERT_EQ(AdcStart(kType, 0), kOk);
  const int counter = Get(AdcGetModify);

  rig.Rewrite({.inputs = {test::Dc(-1)}});
  EXPECT_TRUE(test::WaitFor([&] { return ring[(Frames() + kRingWords - 1) % kRingWords] == -3277; }));
  rig.Rewrite({.rate_hz = 30'000, .inputs = {test::Dc(1)}});
  ASSERT_TRUE(test::WaitFor([] { return !platform::ReadEvents(1).empty(); }));
  EXPECT_THAT(platform::ReadEvents(1)[0].text.toStdString(), testing::HasSubstr("modules[0].rate"));
  EXPECT_EQ(Get(AdcGetModify), counter);

  DeviceInfoBlock block;
  rig.UnplugAll();
  ASSERT_TRUE(test::WaitFor([&] { return !notices.empty(); }));
  EXPECT_EQ(QxGetDataExt(kType, 0, &block), kNotReady);
  EXPECT_EQ(QxOpen(kType, 0), kNotReady);

  rig.Rewrite({.inputs = {test::Dc(1)}});
  ASSERT_TRUE(test::WaitFor([&] { return notices.size() > 1; }));
  EXPECT_THAT(notices, testing::ElementsAre(DeviceChange::kRemoval, DeviceChange::kArrival));
  EXPECT_EQ(QxGetDataExt(kType, 0, &block), kNotReady);
  ASSERT_EQ(QxOpen(kType, 0), kOk);
  EXPECT_EQ(Get(QxGetDataExt).adc_running, 0);
}

}  // namespace
}  // namespace qelora::qxadc
