#include <csignal>
#include <latch>
#include <thread>

#include "qxadc/qxadc.h"
#include "scenario.h"
#include "support/process.h"
#include "support/stepped_clock.h"
#include "support/suspend.h"

namespace qelora::test {
namespace {

using namespace std::chrono_literals;
using testing::Each;
using testing::FloatNear;

TEST(Live, ConnectStartsTheServerAndReadsCalibratedSamples) {
  const Rig rig({.inputs = {Sine(100, 1)}});
  Client client;

  ASSERT_EQ(client.QuanChan(), 1);
  EXPECT_EQ(client.Commentary(0), "Sig_1_1");
  EXPECT_EQ(client.Conversion(0), "mV");
  EXPECT_EQ(client.Frequency(0), 25'000);
  EXPECT_EQ(client.MaxLevel(0), 10'000);
  EXPECT_NEAR(client.MinLevel(0), 0.3052, 1e-4);
  EXPECT_EQ(client.ChannelId(0), 278'007'552);
  EXPECT_NEAR(Rms(client.ReadNext(0, 2500)), 707.1, 0.707);
  EXPECT_NEAR(client.CurLevel(0), 0.1, 0.01);
  EXPECT_EQ(CountInJournal("acqserver: Open ADC typeADC 15, nDSP 0, Serial 4242, verDSP "), 1);
}

TEST(Live, DecadeOnePassesAToneAndRejectsAnAlias) {
  const Rig rig({.bits = 32, .inputs = {Sine(100, 1), Sine(2000, 1)}});
  Client client;
  EXPECT_NEAR(Rms(client.ReadNext(0, 500, 1)), 707.1, 7.07);
  EXPECT_LT(Rms(client.ReadNext(1, 500, 1)), 707.1e-4);
}

TEST(Live, BlocksJoinAcrossTheEndsOfAllRingsAndEveryDecadeFills) {
  // Three channels do not divide the module's ring, so a frame straddles its end after 3.5 s.
  const Rig rig({.rate_hz = 100'000, .inputs = {Dc(0.5), Dc(-1), Ramp()}});
  Client client;
  std::vector<float> ramp;
  for (int block = 1; block <= 16; ++block) {
    const auto samples = client.ReadAt(2, block * 0.23, 23'000);
    ramp.insert(ramp.end(), samples.begin(), samples.end());
  }
  // A module that takes long to start leaves a gap behind time zero.
  const std::span from_start(std::ranges::find_if_not(ramp, [](float sample) { return std::isnan(sample); }),
                             ramp.end());
  EXPECT_EQ(from_start.front(), 0);
  EXPECT_TRUE(IsRamp(from_start, client.MinLevel(2)));
  for (int decade = 0; decade < 5; ++decade) {
    EXPECT_THAT(client.ReadAt(0, client.CurrentTime(0), 10, decade), Each(FloatNear(500, 0.2f))) << decade;
  }
}

TEST(Live, APauseOfTheModulesIsNanAndMovesNoSample) {
  const RigModule module{.inputs = {Ramp()}, .dac_outputs = 1};
  const RigModule other{.serial = 7, .rate_hz = 15'625, .inputs = {Dc(1)}};
  const Rig rig(module);
  for (const RigModule& each : {module, other}) ShareStartSignal(each);
  Client client;
  const double before_s = client.WaitSeconds(0, 0.5);
  const std::vector<float> before = client.ReadAt(0, before_s, 2500);
  ASSERT_TRUE(IsRamp(before, client.MinLevel(0)));

  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  rig.Rewrite({module, other});
  const int joined = client.WaitForChannel("Sig_2_1");
  EXPECT_THAT(client.ReadNext(joined, 100), Each(FloatNear(1000, 0.2f)));

  EXPECT_EQ(client.ReadAt(0, before_s, 2500), before);
  const double now_s = client.CurrentTime(0);
  const auto is_missing = [](float sample) { return std::isnan(sample); };
  std::vector<double> resumed_s;
  for (const auto& [channel, pauses] : {std::pair(0, 2), std::pair(joined, 1)}) {
    const float rate_hz = client.Frequency(channel);
    const std::vector<float> across = client.ReadAt(channel, now_s, std::lround((now_s - before_s) * rate_hz));
    int found = 0;
    for (std::span<const float> rest = across; !rest.empty(); ++found) {
      const auto pause = std::ranges::find_if(rest, is_missing);
      const auto end = std::find_if_not(pause, rest.end(), is_missing);
      if (pause == rest.end()) break;
      EXPECT_GT(end - pause, 0.08 * rate_hz) << "shorter than the modules rest";
      rest = {end, rest.end()};
      if (found == pauses - 1)
        resumed_s.push_back((dataport::SampleAtTime(now_s, rate_hz) - std::ssize(rest)) / rate_hz);
    }
    EXPECT_EQ(found, pauses);
  }
  ASSERT_EQ(resumed_s.size(), 2u);
  EXPECT_NEAR(resumed_s[0], resumed_s[1], 1e-7) << "the modules started together";
}

TEST(Live, ASlowModuleMovesNoTimeHoweverOftenTheModulesPause) {
  constexpr int kTypeWithSlowRates = 17;
  const Rig rig({{.inputs = {Dc(1)}, .dac_outputs = 1},
                 {.type = kTypeWithSlowRates, .serial = 7, .rate_hz = 2, .inputs = {Dc(1)}}});
  Client client;
  client.WaitSeconds(0, 1);
  for (int pause = 0; pause < 8; ++pause) {
    dataport::CDataportCtrl generator;
    ASSERT_EQ(generator.ConnectDac(0), 0);
    client.WaitSeconds(0, 0.05);
    EXPECT_LT(client.CurrentTime(0), client.WorkingTime() + 0.02) << pause;
  }
}

TEST(Live, AModuleStraysByItsOwnClockUntilThePauseThatEndsIt) {
  const Rig rig({{.serial = 1, .inputs = {Dc(1)}, .dac_outputs = 1},
                 {.serial = 2, .inputs = {Dc(1)}, .more_keys = R"("drift": -100000)"}});
  Client client;
  const auto state = server::SharedState::Open();
  const auto strayed_s = [&](const char* name) {
    return state->ledger().strayed_s[*client.FindChannelByName(name)].Load();
  };
  ASSERT_TRUE(WaitFor([&] { return client.FindChannelByName("Sig_2_1") && strayed_s("Sig_2_1") == 1; }));
  EXPECT_NEAR(client.WorkingTime() - client.CurrentTime(1), 1, 0.3);

  const QSignalSpy restarted(&client, &Client::Modify);
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  ASSERT_TRUE(WaitFor([&] { return !restarted.empty(); }));
  EXPECT_EQ(strayed_s("Sig_2_1"), 0);
  EXPECT_NEAR(client.CurrentTime(1), client.CurrentTime(0), 0.2);
}

TEST(Live, AModuleThatIsHeldExclusivelyThroughARestartOfOthersIsInTimeWithThemThoughItsClockHasStrayed) {
  const auto modules = [](double volts) {
    return std::vector<RigModule>{{.serial = 1, .inputs = {Dc(volts)}},
                                  {.serial = 2, .inputs = {Dc(volts)}, .more_keys = R"("drift": -2000)"}};
  };
  const Rig rig(modules(0));
  Client client;
  client.WaitSeconds(0, 33);  // By then the server knows the clock.
  ASSERT_EQ(qxadc::QxOpen(15, 1) | qxadc::QxExclusive1Open(15, 1), 0);
  client.Stop();
  RunEventsFor(100ms);
  client.Start();
  ASSERT_TRUE(WaitFor([] { return CountInJournal("сбор данных прерван") == 1; }));
  rig.Rewrite(modules(1));
  const auto step_s = [&](const char* name) {
    constexpr int kSamples = 25'000;
    EXPECT_TRUE(client.WaitForLevel(name, kSamples / 10, 1000, 1));
    const int channel = client.WaitForChannel(name);
    const double end_s = client.CurrentTime(channel);
    const std::vector<float> block = client.ReadAt(channel, end_s, kSamples);
    const auto before = std::find_if(block.rbegin(), block.rend(), [](float value) { return !(value > 500); });
    return end_s - static_cast<double>(before - block.rbegin()) / client.Frequency(channel);
  };
  EXPECT_NEAR(step_s("Sig_1_1"), step_s("Sig_2_1"), 0.01);
}

TEST(Live, ASlowModuleHasNotStrayedByTheSamplesThatAreStillToCome) {
  const Rig rig({.type = 17, .rate_hz = 2, .inputs = {Dc(1)}});
  Client client;
  const auto state = server::SharedState::Open();
  client.WaitSeconds(0, 2);
  for (int second = 0; second < 3; ++second) {
    RunEventsFor(1s);
    EXPECT_EQ(state->ledger().strayed_s[0], 0) << second;
  }
}

TEST(Live, SamplesThatTheServerSleptThroughAreReportedAndTimeCatchesUp) {
  const Rig rig({.rate_hz = 100'000, .bits = 32, .inputs = QStringList(8, Dc(0))});  // The ring holds 0.66 s.
  Client client;
  EXPECT_TRUE(test::Suspend(ServerProcess()));
  RunEventsFor(1s);
  const QSignalSpy modified(&client, &Client::Modify);
  const double woken_s = client.WorkingTime();
  kill(ServerProcess(), SIGCONT);

  ASSERT_TRUE(WaitFor([&] { return !modified.empty(); }));
  EXPECT_GT(CountInJournal("acqserver: потеряны данные, typeADC 15, nDSP 0, с "), 0);
  EXPECT_GE(client.CurrentTime(0), woken_s);
  EXPECT_THAT(client.ReadAt(0, woken_s, 10'000), Each(testing::IsNan()));
}

TEST(Live, WhatTheServerSleptThroughIsReportedAlsoWhenSomebodyElseStopsOrSetsTheModule) {
  const Rig rig({.rate_hz = 100'000, .bits = 32, .inputs = QStringList(8, Dc(0))});  // The ring holds 0.66 s.
  Client client;
  const auto reports = [] { return CountInJournal("acqserver: потеряны данные"); };
  const auto change_settings = [] {
    qxadc::DeviceInfoBlock block{};
    ASSERT_EQ(qxadc::QxGetDataExt(15, 0, &block), 0);
    block.icp_mask ^= 1;
    ASSERT_EQ(qxadc::AdcPutInfo(15, 0, &block), 0);
  };
  const std::pair<const char*, std::function<void()>> interruptions[] = {{"new settings", change_settings},
                                                                         {"a stop", [&] { client.Stop(); }}};
  for (const auto& [what, interrupt] : interruptions) {
    client.ReadNext(0, 10'000);  // The modules run.
    const auto reports_before = reports();
    EXPECT_TRUE(test::Suspend(ServerProcess()));
    interrupt();
    RunEventsFor(1s);
    kill(ServerProcess(), SIGCONT);
    EXPECT_TRUE(WaitFor([&] { return reports() > reports_before; })) << what;
  }
}

TEST(Live, AModuleThatGoesRoundItsRingWhileCatchingUpIsReported) {
  const Rig rig({.rate_hz = 100'000, .bits = 32, .inputs = QStringList(8, Dc(0))});  // The ring holds 65,536 frames.
  Client client;
  const auto frames = [] {
    qxadc::DeviceInfoBlock block{};
    qxadc::QxGetDataExt(15, 0, &block);
    return block.flag;
  };
  frames();  // Attaches to the host while that still answers.
  const qint64 host = ProcessesInHome("qxhost").at(0);
  EXPECT_TRUE(test::Suspend(host));
  RunEventsFor(1s);
  const std::int64_t before = frames();
  EXPECT_TRUE(test::Suspend(ServerProcess()));
  kill(host, SIGCONT);
  EXPECT_TRUE(WaitFor([&] { return frames() > before + 90'000 || CountInJournal("acqserver: потеряны данные") > 0; }));
  kill(ServerProcess(), SIGCONT);
  EXPECT_TRUE(WaitFor([] { return CountInJournal("acqserver: потеряны данные") > 0; }));
}

TEST(Live, AStartThatExclusiveAccessRefusedIsMadeUpFor) {
  const Rig rig({.inputs = {Ramp()}});
  ASSERT_EQ(qxadc::QxOpen(15, 0), 0);
  ASSERT_EQ(qxadc::QxExclusive1Open(15, 0), 0);
  Client client;
  ASSERT_EQ(qxadc::QxExclusive1Close(15, 0), 0);
  client.WaitSeconds(0, 0.5);
  EXPECT_TRUE(IsRamp(client.ReadNext(0, 1000), client.MinLevel(0)));
}

TEST(Live, AStopRequestHaltsTheModulesAndTimeGoesOnAfterIt) {
  const Rig rig({.inputs = {Ramp()}});
  Client client;
  const double zero_s = client.GetStartTime();
  client.Stop();
  const Publisher publisher("served meanwhile", 100);
  const double stopped_s = client.CurrentTime(0);
  RunEventsFor(300ms);
  EXPECT_EQ(client.CurrentTime(0), stopped_s);

  const double resumed_s = client.WorkingTime();
  client.Start();
  ASSERT_TRUE(WaitFor([&] { return client.CurrentTime(0) != stopped_s; }));
  EXPECT_GE(client.CurrentTime(0), resumed_s);
  EXPECT_EQ(client.GetStartTime(), zero_s);
}

TEST(Live, TimeCodesSetTheTimeOfWhatFollowsUnlessTheyAreFarOff) {
  const auto module = [](int serial, double offset_s) {
    return RigModule{.serial = serial,
                     .bits = 32,
                     .inputs = {Dc(1), Dc(2)},
                     .more_keys = QString(R"("time_codes": {"offset": %1})").arg(offset_s)};
  };
  // The first module's source gives the server's time.
  const Rig rig({module(1, -2), module(2, 88), module(3, -3), module(4, 498)});
  Client client;
  const auto lead = [&](int channel) { return client.CurrentTime(channel) - client.CurrentTime(0); };
  // By then the slow module's samples follow those from before the code.
  client.WaitSeconds(0, 3);
  for (const auto& [channel, lead_s] : {std::pair(1, 0), {2, 90}, {3, 90}, {4, -1}, {6, 0}}) {
    EXPECT_NEAR(lead(channel), lead_s, 0.5) << channel;
    EXPECT_THAT(client.ReadNext(channel, 100), Each(FloatNear(channel % 2 == 0 ? 1000 : 2000, 0.01f))) << channel;
  }
  EXPECT_NEAR(client.OriginTime(2), 0, 0.001) << "what was there keeps its time";
  const double now_s = QDateTime::currentMSecsSinceEpoch() / 1000.0;
  EXPECT_NEAR(client.GetStartTime() + client.WorkingTime(), now_s - 2, 0.1);
}

TEST(Live, ADriftingClockMovesTheTimeOfAChannelAndDamagesNoBlock) {
  constexpr double kDriftPpm = 100;
  constexpr float kCount = 10'000.0F / (1 << 23);
  const Rig rig({{.serial = 1,
                  .bits = 32,
                  .inputs = {Ramp()},
                  .more_keys = QString(R"("time_codes": {"drift": %1})").arg(kDriftPpm)},
                 {.serial = 2, .bits = 32, .inputs = {Ramp()}}});
  Client client;
  client.WaitSeconds(0, 2.1);  // The first code corrects the start.
  const auto lag = [&](double end_s) {
    const std::vector<float> block = client.ReadAt(0, end_s, 20'000);
    EXPECT_TRUE(IsRamp(block, kCount));
    return (client.ReadAt(1, end_s, 1).back() - block.back()) / kCount;
  };
  std::vector<float> lags;
  for (int second = 0; second < 5; ++second) lags.push_back(lag(client.WaitSeconds(0, 0.9)));
  EXPECT_NEAR(lags.back() - lags.front(), 4 * 0.9 * kDriftPpm / 1e6 * 25'000, 3);
}

TEST(Live, APauseBesideAFasterClockCostsAModuleWithTimeCodesNoSamples) {
  constexpr int kFasterByS = 3;
  const Rig rig({{.serial = 1, .bits = 32, .inputs = {Dc(1)}, .more_keys = R"("time_codes": {})"},
                 {.serial = 2, .inputs = {Dc(1)}, .dac_outputs = 1}});
  Client client;
  // As after many hours: the codes have kept the first module in time, and the other one is ahead.
  const auto state = server::SharedState::Open();
  ASSERT_TRUE(WaitFor([&] { return state->ledger().has_outside_time != 0; }));
  state->info().start_time.seconds = state->info().start_time.seconds + kFasterByS;
  state->ledger().time_zero_uptime_s = state->ledger().time_zero_uptime_s + kFasterByS;
  state->info().PhysChan[0].StartCount.Add(-kFasterByS * 25'000);
  const auto lead = [&](int channel) { return client.CurrentTime(channel) - client.WorkingTime(); };
  client.WaitSeconds(1, 3.0 + kFasterByS);
  ASSERT_NEAR(lead(0), 0, 0.2);
  ASSERT_NEAR(lead(1), kFasterByS, 0.2);

  const QSignalSpy restarted(&client, &Client::Modify);
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  ASSERT_TRUE(WaitFor([&] { return !restarted.empty(); }));
  EXPECT_NEAR(lead(0), 0, 0.2);
  EXPECT_NEAR(lead(1), kFasterByS, 0.2);
}

TEST(Live, TheFirstTimeCodesNameTimeZeroTrulyBesideAFasterClock) {
  const RigModule fast{.serial = 1, .inputs = {Dc(1)}};
  const Rig rig(fast);
  Client client;
  client.WaitSeconds(0, 0.1);
  const auto state = server::SharedState::Open();
  state->info().PhysChan[0].StartCount.Add(3 * 25'000);
  rig.Rewrite({fast, {.serial = 2, .bits = 32, .inputs = {Dc(1)}, .more_keys = R"("time_codes": {})"}});
  ASSERT_TRUE(WaitFor([&] { return state->ledger().has_outside_time != 0; }));
  EXPECT_NEAR(client.GetStartTime() + client.WorkingTime(), QDateTime::currentMSecsSinceEpoch() / 1000.0, 0.1);
}

TEST(Live, AStartTimedByGpsMovesTimeZero) {
  const Rig rig({.inputs = {Ramp()}});
  Client client;
  client.WaitSeconds(0, 0.1);
  // The second time is given while the first is still ahead.
  const QSignalSpy postponed(&client, &Client::Modify);
  client.SetStartUTCTime(QDateTime::currentSecsSinceEpoch() + 50);
  ASSERT_TRUE(WaitFor([&] { return !postponed.empty(); }));
  const std::int64_t start_s = QDateTime::currentSecsSinceEpoch() + 1;
  const QSignalSpy modified(&client, &Client::Modify);
  client.SetStartUTCTime(start_s);
  ASSERT_TRUE(WaitFor([&] { return !modified.empty(); }));

  EXPECT_EQ(client.GetStartTime(), start_s);
  EXPECT_EQ(client.PointAllInfo().start_utc_time, 0u);
  const auto first = client.ReadAt(0, 0.01, 250);
  EXPECT_GE(QDateTime::currentSecsSinceEpoch(), start_s);
  EXPECT_EQ(first.front(), 0);
  EXPECT_TRUE(IsRamp(first, client.MinLevel(0)));
}

TEST(Live, NoOldSampleStandsInANewTimeWhileTheServerForgetsThem) {
  constexpr int kChannels = 200;  // Which takes some milliseconds.
  const Rig rig({.inputs = {Dc(1)}});
  Client client;
  dataport::CDataportCtrl publisher;
  ASSERT_EQ(publisher.ConnectVrtCh(kChannels), 0);
  const int last = publisher.IdChanVirt(kChannels - 1);
  for (int channel = 0; channel < kChannels; ++channel) publisher.PutData(channel, 100, std::vector(10, 1.0f));
  ASSERT_TRUE(WaitFor([&] { return client.CurrentTime(last) == 100; }));
  const double zero_s = client.GetStartTime();
  client.SetStartUTCTime(QDateTime::currentSecsSinceEpoch() + 2);
  for (const QDeadlineTimer deadline(kPatience); client.GetStartTime() == zero_s && !deadline.hasExpired();) continue;
  EXPECT_EQ(client.CurrentTime(last), 0);
}

TEST(Live, WhatAWorkerHasMadeOfOldSamplesIsNotPublishedAfterANewTimeZero) {
  const Rig rig({.inputs = {Dc(1)}});
  Client client;
  Publisher publisher("Result", 1000);
  const int channel = client.WaitForChannel("Result");
  std::latch is_in_pass(1), has_moved(1);
  std::jthread worker([&] {
    publisher.FollowTimeZeros();
    is_in_pass.count_down();
    has_moved.wait();
    publisher.PutData(0, 100, std::vector(10, 1.0f));
    publisher.FollowTimeZeros();
    publisher.PutData(0, 0.1, std::vector(10, 2.0f));
  });
  is_in_pass.wait();
  client.StartAnew();
  has_moved.count_down();
  EXPECT_EQ(client.ReadAt(channel, 0.1, 1), std::vector{2.0f});
  EXPECT_EQ(client.CurrentTime(channel), 0.1);
}

void ExpectTimedStart(Client& client) {
  client.WaitSeconds(0, 0.5);
  const std::int64_t start_s = QDateTime::currentSecsSinceEpoch() + 2;
  client.SetStartUTCTime(start_s);
  EXPECT_TRUE(WaitFor([&] { return client.GetStartTime() == start_s && client.CurrentTime(0) > 0.2; }));
  EXPECT_EQ(CountInJournal("уже прошло"), 0);
}

TEST(Live, ATimedStartGoesByNoModuleThatSomebodyHoldsExclusively) {
  const RigModule module{.serial = 1, .inputs = {Dc(1)}, .more_keys = R"("gps": {})"};
  const Rig rig({module, {.serial = 2, .inputs = {Dc(1)}, .more_keys = module.more_keys}});
  Client client;
  ASSERT_EQ(qxadc::QxOpen(15, 1), 0);
  ASSERT_EQ(qxadc::QxExclusive1Open(15, 1), 0);
  ExpectTimedStart(client);
}

TEST(Live, ATimedStartAfterAStopRequestKeepsTheLeadOfAFasterClockForAll) {
  const Rig rig({{.serial = 1, .inputs = {Dc(1)}, .more_keys = R"("gps": {})"}, {.serial = 2, .inputs = {Dc(1)}}});
  Client client;
  ExpectTimedStart(client);
  client.WaitSeconds(1, 0.5);
  server::SharedState::Open()->info().PhysChan[1].StartCount.Add(3 * 25'000);
  client.Stop();
  RunEventsFor(300ms);
  const double stopped_s = client.CurrentTime(1);
  client.SetStartUTCTime(QDateTime::currentSecsSinceEpoch() + 3);
  client.Start();
  ASSERT_TRUE(WaitFor([&] { return client.CurrentTime(0) > stopped_s + 4; }));
  const auto distance_s = [&] { return std::abs(client.CurrentTime(0) - client.CurrentTime(1)); };
  EXPECT_TRUE(WaitFor([&] { return distance_s() < 0.03; }, 5s)) << distance_s();
}

TEST(Live, ATimedStartWaitsForNoReceiverWhoseModuleHasAllInputsOff) {
  const Rig rig({{.serial = 1, .inputs = {Dc(1)}}, {.serial = 2, .inputs = {Dc(1)}, .more_keys = R"("gps": {})"}});
  SaveDevicesConfig(DeviceAsItIs(0, 2));
  Client client;
  ExpectTimedStart(client);
}

TEST(ClockStep, MovesNoChannelTimeButTheLabelsUnlessTimeCodesGiveThem) {
  for (const bool has_time_codes : {false, true}) {
    SCOPED_TRACE(has_time_codes);
    const Home home;
    const SteppedClock clock;
    const Rig rig(
        {.bits = 32, .inputs = {Dc(1)}, .dac_outputs = 1, .more_keys = has_time_codes ? R"("time_codes": {})" : ""});
    Client client;
    Process peer("client_peer");
    client.WaitSeconds(0, has_time_codes ? 2.5 : 0.1);
    clock.Set(3600);
    peer.WriteLine("dac 0");  // The modules start again.
    ASSERT_EQ(peer.ReadLine(), "0");
    EXPECT_LT(client.WaitSeconds(0, 0.1), 600);
    peer.WriteLine("times");
    const QStringList times = peer.ReadLine().split(' ');
    EXPECT_LT(times.at(0).toDouble(), 600);
    EXPECT_NEAR(times.at(1).toDouble() - client.GetStartTime(), has_time_codes ? 0 : 3600, 1);
  }
}

TEST(Demo, IsModuleZeroBesideAModuleWhoseInputsAreAllOff) {
  const Rig rig({.inputs = {Dc(1)}});
  formats::DeviceConfig device = DeviceAsItIs(1);
  device.settings.Channel = 0;
  SaveDevicesConfig(device);
  Client client;
  client.WaitSeconds(client.WaitForChannel("Demo 1"), 0.3);
  EXPECT_EQ(std::tuple(client.QuanDSP(), client.NumModule(0), client.WorkChanADC(0)), std::tuple(1, 0, 2));
}

TEST(Demo, StandsInUntilAnotherChannelExists) {
  Client client;
  ASSERT_EQ(client.QuanChan(), 2);
  EXPECT_EQ(client.Commentary(1), "Demo 2");
  EXPECT_EQ(client.Frequency(1), 100);
  EXPECT_NEAR(Rms(client.ReadAt(0, 0.63, 63)), 1, 0.01);  // One period of the first sine, two of the second.
  EXPECT_NEAR(Rms(client.ReadAt(1, 0.63, 63)), 10, 0.1);

  std::optional<Publisher> publisher(std::in_place, "mine", 1000);
  EXPECT_EQ(client.QuanChan(), 1);
  EXPECT_EQ(client.Commentary(0), "mine");
  publisher.reset();
  EXPECT_GE(client.WaitSeconds(client.WaitForChannel("Demo 1"), 0.1), 0.7);
}

}  // namespace
}  // namespace qelora::test
