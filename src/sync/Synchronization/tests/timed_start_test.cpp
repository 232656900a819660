#include <gmock/gmock.h>

#include <cmath>
#include <csignal>
#include <thread>

#include "qxadc/qxadc.h"
#include "recording/writer/tests/records.h"
#include "server/pathctl/pathctl.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/instrument/running_dialog.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/trace.h"
#include "support/wire.h"
#include "sync/Synchronization/settings.h"
#include "sync/clockview/main_dialog.h"
#include "sync/clockview/time_view.h"

namespace qelora::synchronization {
namespace {

using test::WaitFor;

constexpr double kRateHz = 5000;
constexpr double kReceiverAheadS = -4;

/// A module with a receiver that is four seconds behind the computer, and one that has only the computer's clock. Their
/// inputs count samples from each start, so that with the traces one knows when each sample was really taken.
class TwoClocks : public testing::Test {
 protected:
  static test::RigModule Module(int serial, const QString& keys) {
    return {.type = 17,
            .serial = serial,
            .rate_hz = kRateHz,
            .inputs = {test::Ramp()},
            .dac_outputs = 1,
            .more_keys = keys,
            .trace = test::ScratchPath(QString("trace%1").arg(serial))};
  }

  /// When a channel's sample of that time was taken.
  double MomentOf(int channel, double time_s) {
    const double expected_s = test::TraceClock() - (client_->CurrentTime(channel) - time_s);
    return MomentOfSample(channel, client_->ReadAt(channel, time_s, 1).back(), expected_s);
  }
  /// The same for a sample of the newest run that was taken about then.
  double MomentOfSample(int module, float sample, double expected_s) {
    constexpr int kRampCounts = 32'768;
    const double count = std::round(sample / client_->MaxLevel(module) * full_scale_[module]);
    const double start_s = test::Trace(modules_[module]).Runs().back().clock_s;
    const double laps = std::round(((expected_s - start_s) * kRateHz - count) / kRampCounts);
    return start_s + (count + 1 + laps * kRampCounts) / kRateHz;
  }

  double SourceTimeAt(double moment_s) const {
    return QDateTime::currentMSecsSinceEpoch() / 1000.0 - (test::TraceClock() - moment_s) + receiver_ahead_s_;
  }

  /// Asks for a start by the receiver's time, and waits until it has come.
  void StartAtASecond() {
    const double before_s = client_->GetStartTime();
    const double start_s = std::ceil(SourceTimeAt(test::TraceClock())) + 2;
    client_->SetStartUTCTime(start_s == before_s ? start_s + 1 : start_s);
    ASSERT_TRUE(WaitFor([&] { return client_->GetStartTime() != before_s && client_->CurrentTime(0) > 0; }));
  }

  /// The player enters file mode and leaves it.
  void PlayARecord() {
    server::ServerInfoS& info = client_->PointAllInfo();
    info.ReaderMode = server::PlaybackMode::kEnter;
    ASSERT_TRUE(WaitFor([&] { return info.ReaderMode == server::PlaybackMode::kPlayback; }));
    info.ReaderMode = server::PlaybackMode::kLeave;
    ASSERT_TRUE(WaitFor([&] { return info.ReaderMode == server::PlaybackMode::kLive && client_->CurrentTime(0) > 0; }));
  }

  void ExpectOneTime(const char* after, double uncertain_s = 0.002) {
    client_->ReadNext(1, kRateHz / 100);  // A module that follows begins a moment later than the first.
    const double time_s = client_->WaitSeconds(1, 0.5) - 0.1;  // The traces are 0.2 s late.
    const double moment_s = MomentOf(0, time_s);
    EXPECT_NEAR(MomentOf(1, time_s), moment_s, uncertain_s) << after;
    const double named_s = names_time_ ? client_->GetStartTime() + time_s : SourceTimeAt(moment_s);
    EXPECT_NEAR(named_s, SourceTimeAt(moment_s), 0.02) << after;
    EXPECT_TRUE(WaitFor([&] { return std::abs(client_->WorkingTime() - client_->CurrentTime(0)) < 0.05; })) << after;
  }

  double receiver_ahead_s_ = kReceiverAheadS;
  const std::vector<test::RigModule> modules_ = {Module(1, QString(R"("gps": {"offset": %1})").arg(kReceiverAheadS)),
                                                 Module(2, "")};
  const test::Rig rig_{modules_};
  std::optional<test::Client> client_{std::in_place};
  bool names_time_ = true;                                 ///< By the receiver, also.
  std::array<double, 2> full_scale_ = {1 << 15, 1 << 15};  ///< Of each module's converter.
};

TEST_F(TwoClocks, HaveOneTimeFromATimedStartOnWhateverHappensBesideThem) {
  StartAtASecond();
  ExpectOneTime("the timed start");

  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  ExpectOneTime("an output was taken");
  rig_.Rewrite({modules_[0], modules_[1], {.type = 17, .serial = 3, .inputs = {test::Dc(1)}}});
  client_->WaitForChannel("Sig_3_1");
  ExpectOneTime("a third module was plugged in");

  PlayARecord();
  ExpectOneTime("a record was played");
  EXPECT_EQ(client_->GetStartTime(), std::floor(client_->GetStartTime())) << "the modules started on a second again";
}

TEST_F(TwoClocks, GoOnAtOnceAfterPlaybackAlsoWhereTheReceiverHasBeenSetMeanwhile) {
  StartAtASecond();
  const auto receiver = [&](double ahead_s, bool has_fix) {
    receiver_ahead_s_ = ahead_s;
    const QString keys = R"("gps": {"offset": %1, "fix": %2})";
    rig_.Rewrite({Module(1, keys.arg(ahead_s).arg(has_fix ? "true" : "false")), modules_[1]});
    const auto& first = client_->PointAllInfo().Module[0].Info;
    ASSERT_TRUE(WaitFor([&] { return (first.clock_synchronised != 0) == has_fix; }));
  };
  for (const double ahead_s : {kReceiverAheadS - 18, kReceiverAheadS}) {
    test::RunEventsFor(std::chrono::seconds(3));  // The server hears of a source's time once a second and less.
    receiver(receiver_ahead_s_, false);
    test::RunEventsFor(std::chrono::seconds(2));
    receiver(ahead_s, true);
    const double before_s = test::TraceClock();
    PlayARecord();
    EXPECT_LT(test::TraceClock() - before_s, 8);
    ExpectOneTime("a record was played");
    EXPECT_EQ(test::CountInJournal("уже прошло"), 0);
  }
}

TEST_F(TwoClocks, AreInLineAlsoWhereTheServerHearsLateOfTheStartOnABusyComputer) {
  const double start_s = std::ceil(SourceTimeAt(test::TraceClock())) + 2;
  client_->SetStartUTCTime(start_s);
  const auto wait_until = [&](double after_start_s) {
    const std::chrono::duration<double> rest(start_s + after_start_s - SourceTimeAt(test::TraceClock()));
    std::this_thread::sleep_for(rest);
  };
  const auto signal = [](const char* program, int number) {
    for (const qint64 process : test::ProcessesInHome(program)) ::kill(static_cast<pid_t>(process), number);
  };
  // All that the server sees of the first moments has been there for a while.
  wait_until(-0.1);
  signal("acqserver", SIGSTOP);
  wait_until(0.1);
  signal("qxhost", SIGSTOP);
  wait_until(0.12);
  signal("acqserver", SIGCONT);
  wait_until(0.4);
  signal("qxhost", SIGCONT);
  ASSERT_TRUE(WaitFor([&] { return client_->GetStartTime() == start_s && client_->CurrentTime(1) > 0; }));
  ExpectOneTime("the timed start");
}

TEST_F(TwoClocks, AreInLineAlsoWhenOneIsToldToStartLongAfterTheOther) {
  constexpr int kOthers = 30;
  std::vector<test::RigModule> modules = modules_;
  for (int other = 0; other < kOthers; ++other) {
    modules.push_back({.type = 17, .serial = 10 + other, .rate_hz = 1000, .inputs = {test::Dc(0)}});
  }
  rig_.Rewrite(modules);
  client_->WaitForChannel(QString("Sig_%1_1").arg(modules.size()));
  names_time_ = false;
  ExpectOneTime("all of them have started in turn");
}

TEST_F(TwoClocks, ShowOnePulseAtOneTimeInChannelsRecordsAndClockviewWhoeverIsKilled) {
  SyncSettings stored;
  stored.sync_enabled = 1;
  stored.start_advance_s = 3;
  test::WriteFile(pathctl::ConfigPath("synchronization01.cfg"), frame::ToBytes(stored));
  const auto wait_for_start = [this](double earlier_s) {
    return WaitFor([&] { return client_->GetStartTime() != earlier_s && client_->CurrentTime(0) > 0; });
  };
  double earlier_s = client_->GetStartTime();
  std::optional<test::Process> program(std::in_place, "Synchronization");
  ASSERT_TRUE(wait_for_start(earlier_s));
  ExpectOneTime("the program's start");

  program->Kill();
  rig_.Rewrite({modules_[0], modules_[1], {.type = 17, .serial = 3, .inputs = {test::Dc(1)}}});
  client_->WaitForChannel("Sig_3_1");
  ExpectOneTime("its death and a third module");

  writer::WriteConfig("<Duration>1</Duration><Preamble>0</Preamble>");
  const test::Process recorder("writer", {"autostart"});
  const QString record = writer::WaitForRecords(1).front();
  const auto first_moment_s = [&](int module) {
    const auto samples = writer::Samples(record + QString("sig%1.ana").arg(module + 1, 4, 10, QChar('0')));
    const auto first = std::ranges::find_if(samples, [](float sample) { return !std::isnan(sample); });
    return MomentOfSample(module, *first, test::TraceClock() - 1.5) -
           static_cast<double>(first - samples.begin()) / kRateHz;
  };
  EXPECT_NEAR(first_moment_s(0), first_moment_s(1), 0.002);

  {
    clockview::CClockview_Dlg clocks;
    clocks.show();
    const auto& view = test::Control<clockview::CMyScrollView>(clocks, "times");
    const auto time_of = [&](int row) { return view.Rows().at(row).node->time_s; };
    EXPECT_TRUE(WaitFor([&] { return time_of(2) > 0 && std::abs(time_of(2) - time_of(4)) < 0.05; }));
  }

  ::kill(test::ProcessesInHome("acqserver").at(0), SIGKILL);
  // A dying server keeps its locks for a moment, and with them the look of a living one.
  ASSERT_TRUE(WaitFor([this] { return client_->NumFileUsed(0) == dataport::UseCode::kServerLost; }));
  client_.emplace();
  names_time_ = false;
  ExpectOneTime("the server's death");
  earlier_s = client_->GetStartTime();
  program.emplace("Synchronization");
  ASSERT_TRUE(wait_for_start(earlier_s));
  names_time_ = true;
  ExpectOneTime("another start of both");
}

TEST_F(TwoClocks, AModuleThatGivesOthersTheirStartSignalIsNoSourceOfTime) {
  constexpr int kModule = 1;
  ASSERT_EQ(qxadc::QxOpen(modules_[kModule].type, kModule), qxadc::kOk);
  EXPECT_EQ(qxadc::QxSetEnableExtStartADC(modules_[kModule].type, kModule, 1), qxadc::kOk);
  EXPECT_EQ(qxadc::QxSetMasterSynchr(modules_[kModule].type, kModule, 1), qxadc::kOk);
  StartAtASecond();
  ExpectOneTime("the timed start");
}

TEST_F(TwoClocks, HaveOneTimeAlsoWhereTheSecondModulesOwnSourceTellsAnother) {
  // By the last one the start has passed.
  for (const double ahead_s : {kReceiverAheadS - 3, kReceiverAheadS - 0.5, kReceiverAheadS + 0.3, 0.0}) {
    rig_.Rewrite({modules_[0], Module(2, QString(R"("ptp": {"offset": %1})").arg(ahead_s))});
    const auto& second = client_->PointAllInfo().Module[1].Info;
    ASSERT_TRUE(WaitFor([&] { return (second.device_code & qxadc::kHasPtp) != 0 && client_->CurrentTime(1) > 0; }));
    test::RunEventsFor(std::chrono::seconds(1));  // The rig takes up an edit a moment later.
    SCOPED_TRACE(ahead_s);
    StartAtASecond();
    test::RunEventsFor(std::chrono::seconds(2));
    names_time_ = ahead_s < kReceiverAheadS;
    ExpectOneTime("the timed start");
  }
}

TEST_F(TwoClocks, HaveOneTimeAlsoWhileSomebodyHoldsOneOfThemExclusively) {
  constexpr int kHeld = 1;
  const test::RigModule slow_to_tell = test::OnUsb(
      {.type = 17, .serial = 2, .rate_hz = kRateHz, .bits = 32, .inputs = {test::Ramp()}, .trace = modules_[1].trace});
  for (const test::RigModule& held : {Module(2, modules_[0].more_keys), Module(2, ""), slow_to_tell}) {
    SCOPED_TRACE(held.more_keys.toStdString());
    client_->PointAllInfo().status = 0;  // So that the next one takes the place of the last in the list.
    rig_.Rewrite(modules_[0]);
    client_->WaitForNoChannel("Sig_2_1");
    rig_.Rewrite({modules_[0], held});
    client_->WaitForChannel("Sig_2_1");
    client_->ReadNext(kHeld, 1);  // One that is held before it runs never starts.
    full_scale_[kHeld] = held.bits == 32 ? 1 << 23 : 1 << 15;
    ASSERT_EQ(qxadc::QxOpen(17, kHeld) | qxadc::QxExclusive1Open(17, kHeld), qxadc::kOk);
    dataport::CDataportCtrl generator;
    ASSERT_EQ(generator.ConnectDac(0), 0);
    names_time_ = false;
    // A real module begins at some moment of a longer call.
    const double uncertain_s = held.bits == 32 ? 0.01 : 0.002;
    ExpectOneTime("an output was taken", uncertain_s);

    StartAtASecond();
    names_time_ = true;
    ExpectOneTime("a timed start", uncertain_s);
    ASSERT_EQ(qxadc::QxExclusive1Close(17, kHeld) | qxadc::QxClose(17, kHeld), qxadc::kOk);
  }
}

TEST_F(TwoClocks, KeepToTheReceiversTimeWhileSomebodyHoldsItsModule) {
  constexpr int kHeld = 1;
  const test::RigModule held = test::OnUsb({.type = 17,
                                            .serial = 2,
                                            .rate_hz = kRateHz,
                                            .bits = 32,
                                            .inputs = {test::Ramp()},
                                            .more_keys = modules_[0].more_keys,
                                            .trace = modules_[1].trace});
  full_scale_[kHeld] = 1 << 23;
  client_->PointAllInfo().status = 0;
  rig_.UnplugAll();
  client_->WaitForNoChannel("Sig_1_1");
  rig_.Rewrite({Module(1, ""), held});
  client_->WaitForChannel("Sig_2_1");
  StartAtASecond();
  ASSERT_EQ(qxadc::QxOpen(17, kHeld) | qxadc::QxExclusive1Open(17, kHeld), qxadc::kOk);
  test::RunEventsFor(std::chrono::seconds(4));
  StartAtASecond();
  ExpectOneTime("a timed start", 0.01);
  ASSERT_EQ(qxadc::QxExclusive1Close(17, kHeld) | qxadc::QxClose(17, kHeld), qxadc::kOk);
}

TEST_F(TwoClocks, KeepAStartThatWasGivenBeforeTheyCame) {
  receiver_ahead_s_ = 0;
  client_->PointAllInfo().status = 0;
  rig_.UnplugAll();
  client_->WaitForNoChannel("Sig_1_1");
  const double start_s = std::ceil(SourceTimeAt(test::TraceClock())) + 7;
  client_->SetStartUTCTime(start_s);
  ASSERT_TRUE(WaitFor([&] { return client_->GetStartTime() == start_s; }));
  rig_.Rewrite({Module(1, ""), modules_[1]});
  client_->WaitForChannel("Sig_2_1");
  ExpectOneTime("the timed start");
  EXPECT_EQ(client_->GetStartTime(), start_s);
}

TEST_F(TwoClocks, TimeGoesOnSoonAfterAStartForWhichNoInputsWait) {
  const test::RigModule outputs{.type = 17, .serial = 3, .dac_outputs = 1};
  const server::ServerInfoS& info = client_->PointAllInfo();
  client_->PointAllInfo().status = 0;
  receiver_ahead_s_ = 0;
  for (const std::vector<test::RigModule>& modules : {std::vector<test::RigModule>(), {outputs}}) {
    rig_.Rewrite(modules);
    ASSERT_TRUE(WaitFor([&] { return info.adc_module_count == 0 && info.dac_module_count == std::ssize(modules); }));
    const double before_s = client_->GetStartTime();
    client_->SetStartUTCTime(std::ceil(SourceTimeAt(test::TraceClock())) + 2);
    ASSERT_TRUE(WaitFor([&] { return client_->GetStartTime() != before_s; }));
    const double reached_s = client_->WorkingTime();
    EXPECT_TRUE(WaitFor([&] { return client_->WorkingTime() > reached_s + 1; }, std::chrono::seconds(20)))
        << modules.size();
    EXPECT_LT(client_->WorkingTime(), 60);
  }
  EXPECT_EQ(test::CountInJournal("уже прошло"), 0);
}

TEST_F(TwoClocks, TimeGoesOnSoonAfterAStartForWhichOnlyAHeldModuleWouldWait) {
  constexpr int kReceiver = 0;
  const auto stands = [] {
    int running = 1;
    return qxadc::AdcGetStart(17, kReceiver, &running) == qxadc::kOk && running == 0;
  };
  ASSERT_EQ(qxadc::QxOpen(17, kReceiver), qxadc::kOk);
  client_->Stop();
  ASSERT_TRUE(WaitFor(stands));
  ASSERT_EQ(qxadc::QxExclusive1Open(17, kReceiver), qxadc::kOk);
  client_->Start();
  client_->ReadNext(1, 1);
  const double start_s = std::ceil(SourceTimeAt(test::TraceClock())) + 2;
  client_->SetStartUTCTime(start_s);
  ASSERT_TRUE(WaitFor([&] { return client_->GetStartTime() == start_s; }));
  EXPECT_TRUE(WaitFor([&] { return client_->CurrentTime(1) > 0.5; }, std::chrono::seconds(30)));
  ASSERT_EQ(qxadc::QxExclusive1Close(17, kReceiver) | qxadc::QxClose(17, kReceiver), qxadc::kOk);
  client_->ReadNext(kReceiver, 1);
  names_time_ = false;
  ExpectOneTime("it was let go");
}

TEST_F(TwoClocks, BeginAtTheComputersTimeWhereNoneHasAReceiverAndSomebodyHoldsOne) {
  constexpr int kHeld = 1;
  receiver_ahead_s_ = 0;
  rig_.Rewrite({Module(1, ""), modules_[1]});
  const auto& first = client_->PointAllInfo().Module[0].Info;
  ASSERT_TRUE(WaitFor([&] { return first.clock_synchronised == 0 && client_->CurrentTime(kHeld) > 0; }));
  ASSERT_EQ(qxadc::QxOpen(17, kHeld) | qxadc::QxExclusive1Open(17, kHeld), qxadc::kOk);
  StartAtASecond();
  ExpectOneTime("the timed start");
  EXPECT_EQ(test::CountInJournal("уже прошло"), 0);
  ASSERT_EQ(qxadc::QxExclusive1Close(17, kHeld) | qxadc::QxClose(17, kHeld), qxadc::kOk);
}

TEST_F(TwoClocks, BeginAtTheReceiversTimeAlsoWhereItsModuleHasNoInputsOn) {
  constexpr int kReceiver = 0;
  const test::RigModule receiver{
      .type = 18, .serial = 3, .rate_hz = 1000, .inputs = {test::Dc(1)}, .more_keys = modules_[0].more_keys};
  rig_.Rewrite({Module(1, ""), modules_[1], receiver});
  client_->WaitForChannel("Sig_3_1");
  ASSERT_EQ(qxadc::QxOpen(receiver.type, kReceiver), qxadc::kOk);
  ASSERT_EQ(qxadc::QxSetChannelADC(receiver.type, kReceiver, 0), qxadc::kOk);
  client_->satGPS(8);
  client_->SetShiftGPS(-kReceiverAheadS);
  ASSERT_TRUE(WaitFor([&] { return client_->PointAllInfo().Module[2].Info.adc_channel_count == 0; }));
  StartAtASecond();
  ExpectOneTime("the timed start");
  EXPECT_EQ(test::CountInJournal("уже прошло"), 0);
  EXPECT_EQ(qxadc::QxClose(receiver.type, kReceiver), qxadc::kOk);
}

TEST_F(TwoClocks, HaveOneTimeAlsoWhereOneIsHeldAndAThirdHasRunAheadOfBoth) {
  constexpr int kHeld = 1;
  rig_.Rewrite(
      {modules_[0],
       modules_[1],
       {.type = 17, .serial = 3, .rate_hz = kRateHz, .inputs = {test::Dc(1)}, .more_keys = R"("drift": 10000)"}});
  client_->WaitSeconds(client_->WaitForChannel("Sig_3_1"), 8);
  ASSERT_EQ(qxadc::QxOpen(17, kHeld) | qxadc::QxExclusive1Open(17, kHeld), qxadc::kOk);
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  names_time_ = false;
  ExpectOneTime("an output was taken");
  ASSERT_EQ(qxadc::QxExclusive1Close(17, kHeld) | qxadc::QxClose(17, kHeld), qxadc::kOk);
}

TEST_F(TwoClocks, AStartForWhichNoModuleWaitsIsJournalledAndNamedTruly) {
  constexpr double kDayS = 24 * 3600;
  client_->satGPS(8);
  client_->SetShiftGPS(-kReceiverAheadS);
  for (const auto& [in_s, reason] : {std::pair(-10.0, "уже прошло"), std::pair(kDayS, "слишком далеко")}) {
    const double before_s = client_->GetStartTime();
    client_->SetStartUTCTime(std::floor(SourceTimeAt(test::TraceClock())) + in_s);
    ASSERT_TRUE(WaitFor([&] { return client_->GetStartTime() != before_s && test::CountInJournal(reason) == 1; }));
    ExpectOneTime(reason);
    EXPECT_EQ(client_->enaGPSync(-1), 0) << "nobody has to end the request";
  }
}

TEST_F(TwoClocks, HaveOneTimeAlsoWhereOneOrBothCannotWaitForAStart) {
  const auto hasty = [this](int type, int place, auto on_bus) {
    return on_bus({.type = type, .rate_hz = kRateHz, .inputs = {test::Ramp()}, .trace = modules_[place].trace}, "");
  };
  const test::RigModule on_bluetooth = hasty(10, 0, test::OnBluetooth);
  receiver_ahead_s_ = 0;
  client_->PointAllInfo().status = 0;  // So that the list begins anew with each pair.
  for (const auto& [first, second, starts_in_vain] : {std::tuple(on_bluetooth, Module(2, ""), 0),
                                                      {hasty(12, 0, test::OnUsb), Module(2, ""), 0},
                                                      {on_bluetooth, hasty(12, 1, test::OnUsb), 1}}) {
    SCOPED_TRACE((first.more_keys + second.more_keys).toStdString());
    rig_.UnplugAll();
    client_->WaitForChannel("Demo 1");
    rig_.Rewrite({first, second});
    client_->WaitForNoChannel("Demo 1");
    ASSERT_TRUE(WaitFor([&] { return client_->Kind(1) == dataport::ChannelKind::kAdc; }));
    client_->ReadNext(1, 1);
    StartAtASecond();
    ExpectOneTime("the timed start", 0.01);
    EXPECT_EQ(test::CountInJournal("запущены сразу"), starts_in_vain);
    EXPECT_EQ(test::CountInJournal("выдержать некому"), starts_in_vain);
  }
}

TEST_F(TwoClocks, HaveOneTimeAfterAStartThatHadPassedAlsoWhereOneIsSlowToStart) {
  const QString receiver = QString(R"("gps": {"offset": %1})").arg(kReceiverAheadS);
  client_->PointAllInfo().status = 0;  // So that the slow one takes the place of the second.
  rig_.Rewrite(modules_[0]);
  client_->WaitForNoChannel("Sig_2_1");
  rig_.Rewrite({modules_[0], test::OnUsb({.type = 17,
                                          .serial = 2,
                                          .rate_hz = kRateHz,
                                          .bits = 32,
                                          .inputs = {test::Ramp()},
                                          .more_keys = receiver,
                                          .trace = modules_[1].trace},
                                         R"("replies": "late")")});
  full_scale_[1] = 1 << 23;
  client_->WaitForChannel("Sig_2_1");
  client_->ReadNext(1, 1);
  const double before_s = client_->GetStartTime();
  client_->SetStartUTCTime(std::floor(SourceTimeAt(test::TraceClock())) - 10);
  ASSERT_TRUE(WaitFor([&] { return client_->GetStartTime() != before_s && test::CountInJournal("уже прошло") == 1; }));
  EXPECT_LT(client_->WorkingTime(), 60);
  names_time_ = false;
  ExpectOneTime("the start", 0.01);
}

TEST_F(TwoClocks, HaveOneTimeAlsoWhereTheReceiverLosesItsFixBeforeTheStart) {
  StartAtASecond();
  const double start_s = std::ceil(SourceTimeAt(test::TraceClock())) + 20;
  client_->SetStartUTCTime(start_s);
  ASSERT_TRUE(WaitFor([&] { return client_->GetStartTime() == start_s; }));
  client_->Stop();
  test::RunEventsFor(std::chrono::milliseconds(500));
  EXPECT_LT(client_->WorkingTime(), 0) << "it stands also while somebody holds the modules";
  client_->Start();

  rig_.Rewrite({Module(1, R"("gps": {"offset": -4, "fix": false})"), modules_[1]});
  const auto& first = client_->PointAllInfo().Module[0].Info;
  ASSERT_TRUE(WaitFor([&] { return first.clock_synchronised == 0; }));
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  names_time_ = false;
  ExpectOneTime("an output was taken");
  EXPECT_EQ(test::CountInJournal("выдержать некому"), 1);
}

}  // namespace
}  // namespace qelora::synchronization
