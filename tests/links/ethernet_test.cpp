// Ethernet links in the real host.

#include "links/helpers.h"
#include "qxadc/start_moment.h"
#include "server/shared/server_info.h"
#include "support/client/measuring.h"
#include "support/journal.h"
#include "support/trace.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

using namespace qxadc;
using namespace std::chrono_literals;

int OpenLink(int type, int dsp, const QString& address, int port = kModulePort) {
  return QxnetOpen(type, dsp, 2 * kLongTimeout, kLongTimeout, qPrintable(address), port);
}

RigModule Mossa(const QString& wire_keys) {
  return OnEthernet({.type = 19, .rate_hz = 2'500, .bits = 32, .inputs = {Sine(kToneHz, 1)}}, OwnAddress(), wire_keys);
}

/// A module that shares no code with the suite.
class ForeignModule : public testing::Test {
 protected:
  void Start(int identity, int greeting_length = 0, int first_lost = 100, int lost = 3) {
    QStringList arguments{QELORA_PYTHON_MODULE, OwnAddress()};
    for (const int number : {kModulePort, identity, greeting_length, first_lost, lost})
      arguments << QString::number(number);
    module_.emplace(kPython, arguments);
    ASSERT_EQ(module_->ReadLine(), "ready");
  }

  /// The words of the frames 100 to 102 are zeros, and all others have their places in the count.
  static void ExpectCountWithGap(int type, int frame_words, int frames_before_gap) {
    const int count = (frames_before_gap + 10) * frame_words;
    const std::span words = FirstWords(type, 70, count);
    for (int n = 0; n < count; ++n) {
      const bool is_lost = n >= frames_before_gap * frame_words && n < (frames_before_gap + 3) * frame_words;
      ASSERT_EQ(words[n], is_lost ? 0 : n % 30'000 + 1) << n;
    }
    EXPECT_EQ(OtherUser(type, 70).Ask(QString("zeros %1").arg(count)), 3 * frame_words);
  }

  const Rig no_modules_{std::vector<RigModule>()};
  std::optional<Process> module_;
};

TEST_F(ForeignModule, AsTikaItsLostFramesBecomeZeros) {
  Start(19, 2048);
  ASSERT_EQ(OpenLink(19, 70, OwnAddress()), kOk);
  EXPECT_STREQ(BlockOf(19, 70).name, "Rinna");
  ASSERT_EQ(AdcStart(19, 70), kOk);
  EXPECT_EQ(module_->ReadLine(), "mask 15");
  ExpectCountWithGap(19, 480, 99);
}

TEST_F(ForeignModule, AsTezoItGetsSpreadMasksAndItsOwnPorts) {
  Start(4);
  ASSERT_EQ(OpenLink(14, 70, OwnAddress()), kOk);
  EXPECT_STREQ(BlockOf(14, 70).name, "Kalda-4t");
  ASSERT_EQ(QxSetChannelADC(14, 70, 0x5), kOk);
  ASSERT_EQ(AdcStart(14, 70), kOk);
  EXPECT_EQ(module_->ReadLine(), "mask 34");
  ExpectCountWithGap(14, 504, 100);
}

TEST_F(ForeignModule, AJumpOf201MovesTheChangeCounter) {
  Start(19, 0, 100, 201);
  ASSERT_EQ(OpenLink(18, 70, OwnAddress()), kOk);
  const int before = BlockOf(18, 70).change_counter;
  ASSERT_EQ(AdcStart(18, 70), kOk);
  ASSERT_TRUE(WaitFor([] { return BlockOf(18, 70).flag == 320; }));
  EXPECT_EQ(BlockOf(18, 70).change_counter, before + 2) << "the start and the jump";
  EXPECT_EQ(BlockOf(18, 70).adc_position, (99 + 19) * 480);
}

TEST_F(ForeignModule, AWrongIdentityIsToldUntilTheNextOpen) {
  Start(18);
  EXPECT_EQ(OpenLink(19, 70, OwnAddress()), 0x706);
  char address[16];
  int port = 0;
  EXPECT_EQ(QxnetGetReadyExt(19, 70, address, &port), 18);
  EXPECT_EQ(address, OwnAddress());
  EXPECT_EQ(QxOpen(19, 70), kNotReady);
  EXPECT_EQ(QxnetClose(19, 70, 0), kOk);
  EXPECT_EQ(QxnetGetReady(19, 70), 18);
}

TEST_F(ForeignModule, ALongGreetingBreaksTheConnection) {
  Start(19, 2049);
  auto open = std::async(std::launch::async, OpenLink, 19, 70, OwnAddress(), kModulePort);
  EXPECT_EQ(module_->ReadLine(), "cut");
  EXPECT_EQ(QxnetGetReady(19, 70), kLinkConnecting);
  EXPECT_EQ(QxnetClose(19, 70, 0), kOk);
  EXPECT_NE(open.get(), kOk);
}

TEST_F(ForeignModule, WithRoomForOneConnectionGetsItsStopWhileItSendsAFile) {
  for (const bool kills_host : {false, true}) {
    Start(19);
    OtherUser owner(19, 70);
    ASSERT_EQ(owner.Ask(QString("netopen %1 %2").arg(OwnAddress()).arg(kModulePort)) | owner.Ask("start"), kOk);
    EXPECT_EQ(module_->ReadLine(), "mask 15");
    CardCommand command{CommandCode::kReadFile};
    int size = sizeof command;
    ASSERT_EQ(QxSendCommand(19, 70, &command, &size) | QxReceiveCommand(19, 70, &command, &size), kOk);
    const auto begin = std::chrono::steady_clock::now();
    kills_host ? Kill("qxhost") : owner.Kill();
    QString news = "cut";
    while (news == "cut") news = module_->ReadLine();
    EXPECT_EQ(news, "stop");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 500ms);
  }
}

TEST(EthernetLink, RefusesWhatCannotBeOpened) {
  const Rig rig({.type = 19, .rate_hz = 2'500, .inputs = {Dc(0)}, .more_keys = R"("network": "lost")"});
  const struct {
    int type, dsp;
    const char* address;
    int port, result;
  } cases[] = {{15, 70, "10.0.0.1", 1808, kNotSupported}, {19, 131, "10.0.0.1", 1808, 256},
               {19, -1, "10.0.0.1", 1808, 256},           {19, 70, "1.1.1.", 1808, 2048},
               {19, 70, "100.100.100.1000", 1808, 2048},  {19, 70, "10.0.0.1", 0, 2048},
               {19, 70, "10.0.0.1", 1023, 1024},          {19, 70, "10.0.0.1", 65'531, 1024},
               {14, 70, "10.0.0.1", 64'000, 1024},        {19, 0, "10.0.0.1", 1808, 2048}};
  for (const auto& [type, dsp, address, port, result] : cases) {
    EXPECT_EQ(OpenLink(type, dsp, address, port), result) << type << ' ' << dsp << ' ' << address << ' ' << port;
  }
  for (const auto& [dsp, state] : {std::pair(70, 1), {131, 256}, {0, 4}}) {
    char address[16] = "old";
    int port = 5;
    EXPECT_EQ(QxnetGetReadyExt(19, dsp, address, &port), state);
    EXPECT_STREQ(address, "");
    EXPECT_EQ(port, 5);
  }
}

/// The samples of the next second come so late at best, by the time that they bear.
double LeastLag(Client& client, int channel) {
  const double end_s = client.WaitSeconds(channel, 0.1) + 1;
  double least_s = std::numeric_limits<double>::infinity();
  EXPECT_TRUE(WaitFor([&] {
    const double time_s = client.CurrentTime(channel);
    least_s = std::min(least_s, client.WorkingTime() - time_s);
    return time_s > end_s;
  }));
  return least_s;
}

TEST(EthernetLink, ComesBackAfterALossAndTheServerMeasuresAgainInTime) {
  // The two others begin on one sample, after the module on the link.
  const RigModule others[] = {{.type = 9, .rate_hz = 25'000, .inputs = {Sine(1000, 1)}},
                              {.type = 16, .rate_hz = 58'125, .inputs = {Sine(1000, 1)}}};
  const auto modules = [&](const QString& wire_keys) {
    return std::vector{others[0], OnEthernet({.type = 14, .inputs = {Sine(kToneHz, 1)}}, OwnAddress(), wire_keys),
                       others[1]};
  };
  const Rig rig(modules(""));
  for (const RigModule& other : others) {
    ASSERT_EQ(QxOpen(other.type, 0) | QxSetEnableExtStartADC(other.type, 0, 1), kOk);
  }
  Client client;
  const int linked = client.WaitForChannel("Sig_2_1");
  EXPECT_NEAR(LeastLag(client, linked), 0, 0.1);
  rig.Rewrite(modules(R"("down": true)"));
  ASSERT_TRUE(WaitFor([&] { return client.Kind(linked) == dataport::ChannelKind::kGone; }));
  rig.Rewrite(modules(""));
  ASSERT_TRUE(WaitFor([&] { return client.Kind(linked) == dataport::ChannelKind::kAdc; }));
  ExpectTone(client, linked);
  EXPECT_NEAR(LeastLag(client, linked), 0, 0.1) << "its start has taken longer";

  // Every 1.6 ms both have a sample.
  const double end_s = std::ceil(client.CurrentTime(0)) + 0.16;
  const std::vector<float> slower = client.ReadAt(0, end_s, 4000);
  const std::vector<float> faster = client.ReadAt(2, end_s, 9300);
  for (int n = 0; n < 100; ++n) ASSERT_NEAR(slower[40 * n], faster[93 * n], 5) << n;
}

TEST(EthernetLink, AModuleThatAnswersLateKeepsNoFastOneFromMeasuring) {
  // The fast one's ring holds 0.26 s, and the other's start takes 0.3 s.
  const Rig rig({{.type = 8, .inputs = {Dc(0)}},
                 {.type = 9, .rate_hz = 250'000, .bits = 32, .inputs = QStringList(8, Dc(1))},
                 OnEthernet({.type = 14, .inputs = {Dc(0)}}, OwnAddress(), R"("replies": "late")")});
  Client client;
  client.WaitForChannel("Sig_3_1");
  ASSERT_EQ(QxOpen(8, 0) | QxSetNextAmplifyADC(8, 0, 0, 1), kOk);
  ASSERT_TRUE(WaitFor([] { return CountInJournal("сбор данных прерван") > 0; }));
  client.ReadNext(client.WaitForChannel("Sig_2_1"), 100'000);
}

TEST(EthernetLink, AFirstModuleThatAnswersLateKeepsNoFastOneFromMeasuringWhereOthersOrItselfWaitForASignal) {
  for (const bool it_waits : {false, true}) {
    SCOPED_TRACE(it_waits);
    const Home home;
    const Rig rig({OnEthernet({.type = 14, .inputs = {Dc(0)}}, OwnAddress(it_waits), R"("replies": "late")"),
                   {.type = 15, .rate_hz = 250'000, .bits = 32, .inputs = QStringList(8, Dc(1))},
                   {.type = 17, .inputs = {Dc(0)}}});
    Client client;
    client.WaitForChannel("Sig_3_1");
    ASSERT_EQ(QxOpen(15, 0) | QxSetEnableExtStartADC(15, 0, it_waits), kOk);
    ASSERT_EQ(QxOpen(17, 0) | QxSetEnableExtStartADC(17, 0, 1), kOk);
    ASSERT_TRUE(WaitFor([] { return CountInJournal("сбор данных прерван") > 0; }));
    client.ReadNext(client.WaitForChannel("Sig_2_1"), 100'000);
  }
}

TEST(EthernetLink, WhoeverWaitsForASignalIsInTimeBehindSlowModulesAlsoWhereTheLastOfThemHasNoInputs) {
  const auto late = [](int type, double rate_hz, int bits, int address) {
    return OnEthernet({.type = type, .rate_hz = rate_hz, .bits = bits, .inputs = {Dc(0)}}, OwnAddress(address),
                      R"("replies": "late")");
  };
  const Rig rig({{.type = 9, .inputs = {Dc(0)}},
                 late(14, 25'000, 16, 0),
                 late(19, 2'500, 32, 1),
                 {.type = 20, .inputs = {Dc(0)}},
                 {.type = 21, .inputs = {Dc(0)}}});
  for (const int type : {20, 21}) ASSERT_EQ(QxOpen(type, 0) | QxSetEnableExtStartADC(type, 0, 1), kOk);
  ASSERT_EQ(QxSetChannelADC(21, 0, 0), kOk);
  Client client;
  EXPECT_NEAR(LeastLag(client, client.WaitForChannel("Sig_4_1")), 0, 0.1);
}

TEST(EthernetLink, AModuleThatAnswersLateAndTellsAnotherTimeFollowsATimedStartWithoutAnotherBreak) {
  const Rig rig(
      {{.type = 17, .inputs = {Dc(0)}, .more_keys = R"("gps": {})"},
       OnEthernet(
           {.type = 19, .rate_hz = 2'500, .bits = 32, .inputs = {Dc(0)}, .more_keys = R"("ptp": {"offset": -3})"},
           OwnAddress(), R"("replies": "late")")});
  Client client;
  const int late = client.WaitForChannel("Sig_2_1");
  client.ReadNext(late, 1);
  const double before_s = client.GetStartTime();
  client.SetStartUTCTime(std::ceil(QDateTime::currentMSecsSinceEpoch() / 1000.0) + 2);
  ASSERT_TRUE(WaitFor([&] { return client.GetStartTime() != before_s && client.CurrentTime(late) > 0; }));
  client.WaitSeconds(late, 2);
  EXPECT_EQ(CountInJournal("сбор данных прерван"), 0);
}

TEST(EthernetLink, AFastModuleAwaitsATimedStartBesideAFirstOneThatAnswersLateAndSharesItsSignal) {
  const Rig rig(
      {OnEthernet({.type = 14, .inputs = {Dc(0)}, .more_keys = R"("ptp": {})"}, OwnAddress(), R"("replies": "late")"),
       {.type = 15, .rate_hz = 250'000, .bits = 32, .inputs = QStringList(8, Dc(1))}});
  Client client;
  const int fast = client.WaitForChannel("Sig_2_1");
  ASSERT_EQ(QxOpen(14, 67) | QxSetEnableExtStartADC(14, 67, 1), kOk);
  ASSERT_EQ(QxOpen(15, 0) | QxSetEnableExtStartADC(15, 0, 1), kOk);
  const double before_s = client.GetStartTime();
  client.SetStartUTCTime(std::ceil(QDateTime::currentMSecsSinceEpoch() / 1000.0) + 3);
  EXPECT_TRUE(WaitFor([&] { return client.GetStartTime() != before_s && client.CurrentTime(fast) > 1; }));
}

TEST(EthernetLink, TellsWhenTheInputsBeganWhateverTheStartDidBefore) {
  const auto module = [](int type, const QString& wire_keys) {
    return OnEthernet({.type = type,
                       .rate_hz = 2'500,
                       .bits = type == 19 ? 32 : 16,
                       .inputs = {Dc(0)},
                       .dac_outputs = 1,
                       .dac_rate_hz = 10'000,
                       .trace = ScratchPath(QString("trace%1").arg(type))},
                      OwnAddress(), wire_keys);
  };
  for (const int type : {14, 19}) {
    const Rig rig(module(type, ""));
    ASSERT_TRUE(WaitFor([=] { return QxOpen(type, 67) == kOk; }));
    ASSERT_EQ(AdcStart(type, 67), kOk);
    rig.Rewrite(module(type, R"("down": true)"));
    ASSERT_TRUE(WaitFor([=] { return QxnetGetReady(type, 67) == kLinkCommandLost; }));
    rig.Rewrite(module(type, ""));
    ASSERT_TRUE(WaitFor([=] { return QxnetGetReady(type, 67) == kLinkReady; }));
    ASSERT_EQ(AdcStartDac(type, 67), kOk);
    StartMoment told;
    ASSERT_EQ(AdcStartAt(type, 67, &told), kOk);
    const Trace trace(module(type, ""));
    ASSERT_TRUE(WaitFor([&] { return trace.Runs().size() == 2; }));
    const std::chrono::duration<double> told_s = told.time_since_epoch();
    EXPECT_NEAR(trace.Runs().back().clock_s, told_s.count(), 0.1) << type;
    ASSERT_EQ(QxClose(type, 67), kOk);
  }
}

TEST(EthernetLink, AfterPlaybackTimeZeroIsWhereTheInputsBeginAlsoBesideAnOutput) {
  const Rig rig(
      OnEthernet({.type = 19, .rate_hz = 2'500, .bits = 32, .inputs = {Dc(0)}, .dac_outputs = 1, .dac_rate_hz = 10'000},
                 OwnAddress()));
  Client client;
  dataport::CDataportCtrl generator;
  ASSERT_TRUE(WaitFor([&] { return generator.ConnectDac(0) == 0; }));
  server::ServerInfoS& info = client.PointAllInfo();
  info.ReaderMode = server::PlaybackMode::kEnter;
  ASSERT_TRUE(WaitFor([&] { return info.ReaderMode == server::PlaybackMode::kPlayback; }));
  info.ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(WaitFor([&] { return info.ReaderMode == server::PlaybackMode::kLive; }));
  const int input = client.WaitForChannel("Sig_1_1");
  client.WaitSeconds(input, 0.5);
  EXPECT_TRUE(WaitFor([&] { return client.WorkingTime() - client.CurrentTime(input) < 0.4; }));
}

TEST(EthernetLink, CarriesTheSerialPortButNoNetworkSettings) {
  QByteArray sent;
  for (int number = 0; sent.size() < 3000; ++number) sent += QByteArray::number(number);
  const QString gps = QString(R"("gps": {"baud": 115200, "file": "%1"})").arg(WriteFile(ScratchPath("gps"), sent));
  const CommandTrace trace;
  const Rig rig(OnEthernet({.type = 19, .rate_hz = 2'500, .bits = 32, .inputs = {Dc(0)}, .more_keys = gps},
                           OwnAddress(), trace.Key()));
  ASSERT_EQ(QxOpen(19, 67), kOk);
  const std::size_t commands = trace.Commands().size();
  EthernetSettings ethernet{};
  PtpSettings ptp{};
  EXPECT_THAT((std::vector{QxReadSettingsEthernet(19, 67, &ethernet), QxSaveSettingsEthernet(19, 67, &ethernet),
                           QxReadSettingsPTP(19, 67, &ptp), QxSaveSettingsPTP(19, 67, &ptp)}),
              testing::Each(kNotSupported));
  EXPECT_EQ(trace.Commands().size(), commands);

  ASSERT_EQ(QxSetConfigUART(19, 67, 115'200, 1, 0), kOk);
  ASSERT_EQ(QxStartBufReadingUART(19, 67), kOk);
  QByteArray received;
  EXPECT_TRUE(WaitFor([&] {
    std::uint8_t bytes[700];
    int count = sizeof bytes;
    EXPECT_EQ(QxReadBufUART(19, 67, bytes, &count), kOk);
    return received.append(reinterpret_cast<const char*>(bytes), count).size() >= sent.size();
  }));
  EXPECT_EQ(received, sent);
}

TEST(EthernetLink, ALateReplyGoesToItsCallerAndIsTakenForNoAnswerOfOurs) {
  const QString gps = QString(R"("gps": {"file": "%1"})").arg(WriteFile(ScratchPath("gps"), QByteArray(3000, 'g')));
  const Rig rig(OnEthernet({.type = 19, .rate_hz = 2'500, .bits = 32, .inputs = {Dc(0)}, .more_keys = gps},
                           OwnAddress(), R"("replies": "late")"));
  ASSERT_EQ(QxStartBufReadingUART(19, 67), kOk);
  QByteArray received;
  for (int call = 0; call < 10; ++call) {
    CardCommand command{CommandCode::kGetClock};
    int size = sizeof command;
    ASSERT_EQ(QxSendCommand(19, 67, &command, &size), kOk);
    RunEventsFor(50ms);
    ASSERT_EQ(QxReceiveCommand(19, 67, &command, &size), kOk);
    EXPECT_EQ(command.code, CommandCode::kGetClock);
    std::uint8_t bytes[700];
    int count = sizeof bytes;
    EXPECT_EQ(QxReadBufUART(19, 67, bytes, &count), kOk);
    received.append(reinterpret_cast<const char*>(bytes), count);
  }
  EXPECT_FALSE(received.isEmpty());
  EXPECT_EQ(received.count('g'), received.size());
}

TEST(EthernetLink, LivesAsLongAsItsFirstOpenerHoldsIt) {
  const Rig no_modules{std::vector<RigModule>()};
  Process module("wire_peer", {WriteFile(ScratchPath("peer.json"), RigText({Mossa("")}))});
  ASSERT_EQ(module.ReadLine(), "ready");
  OtherUser owner(19, 67);
  ASSERT_EQ(owner.Ask(QString("netopen %1 %2").arg(OwnAddress()).arg(kModulePort)), kOk);
  EXPECT_EQ(OpenLink(19, 67, "", 0), kOk);
  EXPECT_EQ(QxnetClose(19, 67, 0), kOk);
  EXPECT_EQ(OpenLink(19, 67, OwnAddress(1)), kOk);
  ASSERT_EQ(AdcStart(19, 67), kOk);

  owner.Kill();
  ASSERT_TRUE(WaitFor([] { return QxnetGetReady(19, 67) == kLinkNotOpen; }));
  EXPECT_EQ(QxOpen(19, 67), kNotReady);
  ASSERT_EQ(OpenLink(19, 67, OwnAddress()), kOk);
  ASSERT_EQ(OpenLink(19, 67, OwnAddress()), kOk);
  for (const LinkState state : {kLinkReady, kLinkNotOpen, kLinkNotOpen}) {
    EXPECT_EQ(QxnetClose(19, 67, 0), kOk);
    EXPECT_EQ(QxnetGetReady(19, 67), state);
  }
}

TEST(EthernetLink, AnOpenThatWaitsHoldsUpNobodyAndEndsWithAClose) {
  const Rig rig(Mossa(R"("open": false)"));
  auto waiting = std::async(std::launch::async, OpenLink, 19, 68, OwnAddress(1), kModulePort);
  char address[16];
  int port = 0;
  ASSERT_TRUE(WaitFor([&] { return QxnetGetReadyExt(19, 68, address, &port) == kLinkConnecting; }));
  EXPECT_EQ(address, OwnAddress(1));
  EXPECT_EQ(port, kModulePort);
  EXPECT_EQ(OpenLink(19, 68, OwnAddress()), kNotReady);
  EXPECT_EQ(OpenLink(19, 67, OwnAddress()), kOk);
  EXPECT_STREQ(BlockOf(19, 67).name, "Mossa");

  ASSERT_EQ(waiting.wait_for(0s), std::future_status::timeout);
  EXPECT_EQ(QxnetClose(19, 68, kLongTimeout), kOk);
  ASSERT_EQ(waiting.wait_for(2s), std::future_status::ready);
  EXPECT_NE(waiting.get(), kOk);
  EXPECT_EQ(QxnetGetReady(19, 68), kLinkNotOpen);
}

}  // namespace
}  // namespace qelora::test
