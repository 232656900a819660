// A module's outputs stop with those who wanted them, whoever is killed. It would go on by itself.

#include <QFile>

#include "links/helpers.h"
#include "qxadc/card_command.h"
#include "qxadc/file_blocks.h"
#include "support/client/client.h"
#include "support/journal.h"
#include "support/trace.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

using namespace qxadc;
using namespace std::chrono_literals;

RigModule Loudspeaker(int type) {
  return type == 19
             ? RigModule{.type = 19,
                         .rate_hz = 2'500,
                         .bits = 32,
                         .inputs = {Dc(1)},
                         .dac_outputs = 1,
                         .dac_rate_hz = 10'000}
             : RigModule{.type = 14, .rate_hz = 25'000, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 25'000};
}

/// Runs outside the host, which could not be killed without it otherwise.
class OutsideModule : public testing::TestWithParam<int> {
 protected:
  void SetUp() override {
    module_.emplace("wire_peer",
                    QStringList{WriteFile(ScratchPath("peer.json"),
                                          RigText({OnEthernet(Loudspeaker(GetParam()), OwnAddress(), trace_.Key())}))});
    ASSERT_EQ(module_->ReadLine(), "ready");
    owner_.emplace(GetParam(), 67);
    ASSERT_EQ(owner_->Ask(QString("netopen %1 %2").arg(OwnAddress()).arg(kModulePort)), kOk);
  }

  int LastLines() const { return WordAt(trace_.Commands().back(), 220); }
  bool LinesGoOff() const {
    return WaitFor([this] { return LastLines() == 0; });
  }

  const Rig no_modules_{std::vector<RigModule>()};
  const CommandTrace trace_;
  std::optional<Process> module_;
  std::optional<OtherUser> owner_;
};

TEST_P(OutsideModule, StopsWithTheOwnerOfItsLinkAndItsLinesGoOff) {
  ASSERT_EQ(owner_->Ask("lines 5") | AdcStartDac(GetParam(), 67) | AdcStart(GetParam(), 67), kOk);
  ExpectStop({&trace_, 1}, [&] { owner_->Kill(); });
  EXPECT_TRUE(LinesGoOff());
}

TEST_P(OutsideModule, StopsWithTheServer) {
  Process writer("client_peer");
  writer.WriteLine("dac 0");
  ASSERT_EQ(writer.ReadLine(), "0");
  Client client;
  client.WaitSeconds(client.WaitForChannel("Sig_1_1"), 0.1);
  ExpectStop({&trace_, 1}, [] { Kill("acqserver"); });
}

TEST_P(OutsideModule, StopsWithItsHostAndItsLinesGoOff) {
  ASSERT_EQ(owner_->Ask("lines 5") | AdcStartDac(GetParam(), 67) | AdcStart(GetParam(), 67), kOk);
  ExpectStop({&trace_, 1}, [] { Kill("qxhost"); });
  EXPECT_TRUE(LinesGoOff());
  EXPECT_TRUE(WaitFor([] { return ProcessesInHome("qxhost").isEmpty(); }));
}

TEST_P(OutsideModule, SwitchesItsLinesOffWithItsHostThoughNothingMeasures) {
  ASSERT_EQ(owner_->Ask("start") | owner_->Ask("lines 5") | AdcStop(GetParam(), 67), kOk);
  Kill("qxhost");
  EXPECT_TRUE(LinesGoOff());
}

TEST_P(OutsideModule, ThatRunsOnAfterACrashIsStoppedAndItsLinesGoOffWhenItIsOpenedAgain) {
  ASSERT_EQ(owner_->Ask("lines 5") | owner_->Ask("play"), kOk);
  // The younger one would stop the module for the other.
  for (QList processes = ProcessesInHome("qxhost"); !processes.isEmpty();) {
    ::kill(static_cast<pid_t>(processes.takeLast()), SIGKILL);
  }
  ASSERT_TRUE(WaitFor([] { return ProcessesInHome("qxhost").isEmpty(); }));
  ASSERT_EQ(LastLines(), 5);
  ExpectStop({&trace_, 1}, [this] {
    OtherUser next(GetParam(), 67);
    ASSERT_EQ(next.Ask(QString("netopen %1 %2").arg(OwnAddress()).arg(kModulePort)), kOk);
    EXPECT_EQ(LastLines(), 0);
  });
}

INSTANTIATE_TEST_SUITE_P(Ethernet, OutsideModule, testing::Values(19, 14));

TEST(Outputs, OfAModuleOnBluetoothStopWithTheOwnerOfItsLink) {
  const CommandTrace trace;
  const Rig rig(OnBluetooth({.type = 10, .rate_hz = 5'000, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 10'000},
                            trace.Key() + R"(, "open": false)"));
  for (const int mode : {kBthSearch, kBthEnable, kBthSelect}) QxbthOpen(10, 0, kLongTimeout, kLongTimeout, mode);
  OtherUser owner(10, 0);
  ASSERT_EQ(owner.Ask("bthopen"), kOk);
  ASSERT_EQ(owner.Ask("lines 5") | owner.Ask("play"), kOk);
  RunEventsFor(1s);
  ExpectStop({&trace, 1}, [&] { owner.Kill(); });
  EXPECT_EQ(WordAt(trace.Commands().back(), 220), 0);
}

TEST(Outputs, OfAllLinksStopTogetherWithWhoeverStartedThem) {
  const CommandTrace traces[]{CommandTrace("0"), CommandTrace("1"), CommandTrace("2"), CommandTrace("3")};
  const Rig rig({OnEthernet(Loudspeaker(19), OwnAddress(), traces[0].Key()),
                 OnEthernet(Loudspeaker(14), OwnAddress(1), traces[1].Key()),
                 OnBluetooth({.type = 10, .rate_hz = 5'000, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 2'000},
                             traces[2].Key()),
                 OnBluetooth({.type = 13, .rate_hz = 40'000, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 1'000},
                             traces[3].Key())});
  OtherUser user(19, 67);
  for (const auto& [type, dsp] : {std::pair(19, 67), {14, 67}, {10, 0}, {13, 0}}) {
    user.Ask(QString("module %1 %2").arg(type).arg(dsp));
    ASSERT_EQ(user.Ask("play"), kOk) << type;
  }
  RunEventsFor(1s);
  ExpectStop(traces, [&] { user.Kill(); });
}

TEST(Outputs, StopWithTheirHostThoughTheKeeperOfTheirStopsWasKilledBefore) {
  const Rig no_modules{std::vector<RigModule>()};
  const CommandTrace traces[]{CommandTrace("0"), CommandTrace("1")};
  Process modules("wire_peer", {WriteFile(ScratchPath("peer.json"),
                                          RigText({OnEthernet(Loudspeaker(19), OwnAddress(), traces[0].Key()),
                                                   OnEthernet(Loudspeaker(14), OwnAddress(1), traces[1].Key())}))});
  ASSERT_EQ(modules.ReadLine(), "ready");
  OtherUser first(19, 67);
  OtherUser second(14, 67);
  ASSERT_EQ(first.Ask(QString("netopen %1 %2").arg(OwnAddress()).arg(kModulePort)), kOk);
  ASSERT_EQ(second.Ask(QString("netopen %1 %2").arg(OwnAddress(1)).arg(kModulePort)), kOk);
  ASSERT_EQ(first.Ask("play"), kOk);
  const qint64 keeper = ProcessesInHome("qxhost").at(1);
  ::kill(static_cast<pid_t>(keeper), SIGKILL);
  ASSERT_TRUE(WaitFor([=] { return !platform::IsProcessRunning(keeper); }));
  ASSERT_EQ(second.Ask("play"), kOk);
  ExpectStop(traces, [] { Kill("qxhost"); });
}

TEST(Outputs, StopAndTheirLinesGoOffThoughTheModuleStillOwesAnAnswer) {
  const CommandTrace traces[]{CommandTrace("0"), CommandTrace("1"), CommandTrace("2")};
  const auto modules = [&](const QString& fault) {
    return std::vector{
        OnEthernet(Loudspeaker(19), OwnAddress(), traces[0].Key() + fault),
        OnEthernet(Loudspeaker(14), OwnAddress(1), traces[1].Key() + fault),
        OnBluetooth({.type = 10, .rate_hz = 5'000, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 10'000},
                    traces[2].Key() + fault)};
  };
  const Rig rig(modules(""));
  OtherUser users[]{{19, 67}, {14, 67}, {10, 0}};
  for (OtherUser& user : users) ASSERT_EQ(user.Ask("lines 5") | user.Ask("play"), kOk);
  rig.Rewrite(modules(R"(, "silent": true)"));
  RunEventsFor(1s);
  for (OtherUser& user : users) user.WriteLine("lines 7");
  for (OtherUser& user : users) EXPECT_NE(user.ReadLine(), "0");
  ExpectStop(traces, [&] {
    for (OtherUser& user : users) user.Kill();
  });
  for (const CommandTrace& trace : traces) {
    EXPECT_TRUE(WaitFor([&] { return WordAt(trace.Commands().back(), 220) == 0; }));
  }
}

TEST(Outputs, StopWithTheirUserThoughItStillAwaitsTheModulesAnswer) {
  const CommandTrace traces[]{CommandTrace("0"), CommandTrace("1"), CommandTrace("2")};
  const auto modules = [&](const QString& fault) {
    return std::vector{
        OnEthernet(Loudspeaker(19), OwnAddress(), traces[0].Key() + fault),
        OnBluetooth({.type = 10, .rate_hz = 5'000, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 10'000},
                    traces[1].Key() + fault),
        OnUsb(Loudspeaker(14), traces[2].Key() + fault)};
  };
  const Rig rig(modules(""));
  OtherUser users[]{{19, 67}, {10, 0}, {14, 0}};
  for (OtherUser& user : users) ASSERT_EQ(user.Ask("play"), kOk);
  rig.Rewrite(modules(R"(, "silent": true)"));
  RunEventsFor(1s);
  for (OtherUser& user : users) user.WriteLine("lines 7");
  RunEventsFor(300ms);
  ExpectStop(traces, [&] {
    for (OtherUser& user : users) user.Kill();
  });
}

TEST(Outputs, StopWithTheirUserThoughItWaitsForAnotherModule) {
  const CommandTrace trace;
  const auto modules = [&](const QString& fault) {
    return std::vector{OnEthernet(Loudspeaker(19), OwnAddress(), trace.Key()),
                       OnEthernet(Loudspeaker(14), OwnAddress(1), fault)};
  };
  const Rig rig(modules(""));
  OtherUser user(19, 67);
  ASSERT_EQ(user.Ask("play") | user.Ask("module 14 67"), kOk);
  rig.Rewrite(modules(R"("silent": true)"));
  RunEventsFor(1s);
  user.WriteLine("lines 7");
  RunEventsFor(300ms);
  ExpectStop({&trace, 1}, [&] { user.Kill(); });
}

TEST(Outputs, AreOffWhenAModuleComesBackWhoseUserWasKilledMeanwhile) {
  const CommandTrace traces[]{CommandTrace("0"), CommandTrace("1")};
  const auto modules = [&](const QString& fault) {
    return std::vector{OnEthernet(Loudspeaker(14), OwnAddress(), traces[0].Key() + fault),
                       OnBluetooth({.type = 10, .rate_hz = 5'000, .inputs = {Dc(1)}}, traces[1].Key() + fault)};
  };
  const Rig rig(modules(""));
  OtherUser users[]{{14, 67}, {10, 0}};
  for (OtherUser& user : users) ASSERT_EQ(user.Ask("lines 5"), kOk);
  ASSERT_EQ(QxOpen(14, 67), kOk);
  rig.Rewrite(modules(R"(, "down": true)"));
  ASSERT_TRUE(WaitFor([] { return QxnetGetReady(14, 67) != kLinkReady && QxbthGetReady(10, 0) != kLinkReady; }));
  for (OtherUser& user : users) user.Kill();
  RunEventsFor(500ms);
  rig.Rewrite(modules(""));
  for (const CommandTrace& trace : traces) {
    EXPECT_TRUE(WaitFor([&] { return WordAt(trace.Commands().back(), 220) == 0; }));
  }
}

TEST(Outputs, AreOffWhenALinkIsOpenedAgainWhoseOwnerWasKilledWhileItWasDown) {
  const CommandTrace trace;
  const auto module = [&](const QString& fault) {
    return OnEthernet(Loudspeaker(19), OwnAddress(), trace.Key() + R"(, "open": false)" + fault);
  };
  const QString open = QString("netopen %1 %2").arg(OwnAddress()).arg(kModulePort);
  const Rig rig(module(""));
  OtherUser owner(19, 67);
  OtherUser next(19, 67);
  ASSERT_EQ(owner.Ask(open) | owner.Ask("lines 5"), kOk);
  rig.Rewrite(module(R"(, "down": true)"));
  ASSERT_TRUE(WaitFor([] { return QxnetGetReady(19, 67) == kLinkCommandLost; }));
  owner.Kill();
  EXPECT_TRUE(WaitFor([] { return CountInJournal("не подтвердил остановку") == 1; }));
  rig.Rewrite(module(""));
  ASSERT_TRUE(WaitFor([&] { return next.Ask(open) == kOk; }));
  EXPECT_EQ(WordAt(trace.Commands().back(), 220), 0);
  EXPECT_EQ(CountInJournal("цифровые выходы выключены"), 1);
}

TEST(Outputs, StayOffWhenAModuleComesBackThatLostItsPowerButForThoseThatWereLeftOnByChoice) {
  RigModule plain = Loudspeaker(14);
  const auto start_module = [&](const QString& trace) {
    plain.trace = ScratchPath(trace);
    auto module = std::make_unique<Process>(
        "wire_peer", QStringList{WriteFile(ScratchPath("peer.json"), RigText({OnEthernet(plain, OwnAddress())}))});
    EXPECT_EQ(module->ReadLine(), "ready");
    return module;
  };
  const Rig no_modules{std::vector<RigModule>()};
  auto module = start_module("before");
  OtherUser owner(14, 67);
  ASSERT_EQ(owner.Ask(QString("netopen %1 %2").arg(OwnAddress()).arg(kModulePort)), kOk);
  OtherUser chooser(14, 67);
  ASSERT_EQ(chooser.Ask("lines 4"), kOk);
  chooser.WriteLine("end");
  ASSERT_EQ(chooser.WaitForExit(), 0);
  OtherUser heater(14, 67);
  ASSERT_EQ(heater.Ask("lines 5"), kOk);

  module.reset();
  ASSERT_TRUE(WaitFor([] { return QxnetGetReady(14, 67) != kLinkReady; }));
  module = start_module("after");
  ASSERT_TRUE(WaitFor([] { return QxnetGetReady(14, 67) == kLinkReady; }));
  const std::vector<PortChange> changes = Trace(plain).PortChanges();
  ASSERT_FALSE(changes.empty());
  EXPECT_EQ(changes.back().lines, 4u);
  for (const PortChange& change : changes) EXPECT_EQ(change.lines & 1, 0u);
}

/// Who is killed.
class LongFile : public testing::TestWithParam<std::string> {};

TEST_P(LongFile, HoldsUpNoStop) {
  WriteFile(ScratchPath("card/info.adc"), "");
  ASSERT_TRUE(QFile(WriteFile(ScratchPath("card/LONG.DAT"), "")).resize(2'000'000'000));
  const CommandTrace trace;
  const Rig no_modules{std::vector<RigModule>()};
  RigModule recorder = Loudspeaker(19);
  recorder.more_keys = QString(R"("gps": {}, "card": {"folder": "%1"})").arg(ScratchPath("card"));
  Process module("wire_peer",
                 {WriteFile(ScratchPath("peer.json"), RigText({OnEthernet(recorder, OwnAddress(), trace.Key())}))});
  ASSERT_EQ(module.ReadLine(), "ready");
  OtherUser owner(19, 67);
  OtherUser player(19, 67);
  ASSERT_EQ(owner.Ask(QString("netopen %1 %2").arg(OwnAddress()).arg(kModulePort)), kOk);
  ASSERT_EQ(player.Ask("lines 5") | player.Ask("play"), kOk);
  ASSERT_EQ(QxExclusive1Open(19, 67), kOk);
  CardCommand command = Pack(CommandCode::kReadFile, 0, std::to_array("LONG.DAT"));
  int size = sizeof command;
  ASSERT_EQ(QxSendCommand(19, 67, &command, &size), kOk);
  const std::jthread reader([](const std::stop_token& is_over) {
    for (std::deque<CardCommand> blocks; !is_over.stop_requested(); blocks.clear()) {
      if (QxReceiveFileBlocks(19, 67, &blocks) != kOk) return;
    }
  });
  RunEventsFor(500ms);
  ExpectStop({&trace, 1}, [&] {
    if (GetParam() == "owner") owner.Kill();
    if (GetParam() == "player") player.Kill();
    if (GetParam() == "qxhost") Kill("qxhost");
  });
  EXPECT_EQ(WordAt(trace.Commands().back(), 220), 0);
}

INSTANTIATE_TEST_SUITE_P(Ethernet, LongFile, testing::Values("owner", "player", "qxhost"));

}  // namespace
}  // namespace qelora::test
