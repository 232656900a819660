// What the users of an emulated module see when things go wrong, or change under them.

#include <csignal>

#include "links/helpers.h"
#include "qxadc/card_records.h"
#include "qxadc/qxadc.h"
#include "support/client/measuring.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/signals.h"
#include "support/trace.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

using namespace qxadc;
using testing::Each;
using testing::FloatNear;

DeviceInfoBlock BlockOf(int type) {
  DeviceInfoBlock block{};
  EXPECT_EQ(AdcGetInfo(type, 0, &block), kOk);
  return block;
}

RigModule Quenta(int lost_blocks) {
  return OnUsb({.type = 17, .rate_hz = 50'000, .bits = 32, .inputs = QStringList(4, Ramp())},
               QString(R"("lose": {"after": 200, "count": %1})").arg(lost_blocks));
}

TEST(LostBlocks, BecomeZerosThatKeepTheRingInStep) {
  const Rig rig(Quenta(100));
  std::int16_t* ring = nullptr;
  int words = 0;
  ASSERT_EQ(QxGetBufferADC(17, 0, &ring, &words), kOk);
  EXPECT_EQ(words, 0x300000);
  std::fill_n(ring, words, -1);
  ASSERT_EQ(AdcStart(17, 0), kOk);
  ASSERT_TRUE(WaitFor([] { return BlockOf(17).flag > 400; }));
  const auto* const samples = reinterpret_cast<const std::int32_t*>(ring);
  for (int frame = 0; frame < 12'000; ++frame) {
    const bool is_lost = frame >= 6000 && frame < 9000;
    ASSERT_THAT(std::vector(samples + 4 * frame, samples + 4 * frame + 4), Each(is_lost ? 0 : frame << 8)) << frame;
  }
  EXPECT_TRUE(WaitFor([] { return CountInJournal("потеряны данные модуля №4242, блоков: 100") == 1; }));
}

TEST(LostBlocks, TooManyEndTheStreamAndTheServerRestartsIt) {
  const Rig rig(Quenta(257));
  ASSERT_EQ(AdcStart(17, 0), kOk);
  ASSERT_TRUE(WaitFor([] { return !BlockOf(17).adc_running; }));
  EXPECT_EQ(BlockOf(17).status, 0x0B0800u);

  Client client;
  ASSERT_TRUE(WaitFor([] { return CountInJournal("сбор данных прерван") >= 2; }));
  rig.Rewrite(Quenta(0));
  ASSERT_TRUE(WaitFor([] { return BlockOf(17).flag > 1000; }));
  client.WaitSeconds(0, 0.1);
}

TEST(LostBlocks, NeverExchangeTheChannelsOfAFamilyThatGoesOn) {
  RigModule tezo{.type = 14};
  for (int input = 1; input <= 8; ++input) tezo.inputs << Dc(input);
  const Rig rig(OnUsb(tezo, R"("lose": {"after": 200, "count": 301})"));
  Client client;
  // Each run lasts 0.25 s up to its gap. What lies between two runs reads 0.
  std::vector<float> seen;
  ASSERT_TRUE(WaitFor([&] {
    std::vector<float> block(250);
    if (client.GetData(0, 0, client.CurrentTime(0), block) == 0) seen.insert(seen.end(), block.begin(), block.end());
    return CountInJournal("сбор данных прерван") >= 2;
  }));
  std::erase(seen, 0.0f);
  EXPECT_FALSE(seen.empty());
  EXPECT_THAT(seen, Each(FloatNear(1000, 0.5)));
}

TEST(LostBlocks, AreMissingInEachChannelAndAllElseIsInItsPlace) {
  constexpr int kLostBlocks = 7;
  constexpr int kBlockWords = 252;
  RigModule tezo{.type = 14};
  for (int input = 1; input <= 5; ++input) tezo.inputs << Dc(input);
  const Rig rig(OnUsb(tezo, QString(R"("lose": {"after": 10, "count": %1})").arg(kLostBlocks)));
  Client client;
  client.WaitSeconds(4, 0.5);
  for (int input = 0; input < 5; ++input) {
    std::vector<float> samples(5'000);
    client.GetSamples(input, 0, std::ssize(samples), samples);
    const auto is_nan = [](float sample) { return std::isnan(sample); };
    samples.erase(samples.begin(), std::ranges::find_if_not(samples, is_nan));  // Until the module was told to begin.
    const std::ptrdiff_t missing = std::erase_if(samples, is_nan);
    EXPECT_NEAR(missing, kLostBlocks * kBlockWords / 5, 2) << input;
    EXPECT_THAT(samples, Each(FloatNear(1000.0f * static_cast<float>(input + 1), 0.5))) << input;
  }
}

constexpr int kFamilies[] = {9, 10, 12, 14, 15, 16, 17, 18};

/// One module of each family with a long file on its card, half of them at full speed. The first input of the n-th has
/// n/10 V.
std::vector<RigModule> AllFamilies(const QString& replies) {
  WriteFile(ScratchPath("card/info.adc"), "");
  WriteFile(ScratchPath("card/LONG.DAT"), QByteArray(1 << 20, 1));
  std::vector<RigModule> modules;
  for (const int type : kFamilies) {
    const int number = static_cast<int>(modules.size()) + 1;
    RigModule module{.type = type, .serial = number, .bits = 16, .inputs = {Dc(number / 10.0)}};
    if (type == 9) module.bits = 20;
    if (type >= 16) module.bits = 32;
    if (type == 16) module.rate_hz = 8'000;
    if (type == 18) module.rate_hz = 2'500;
    module.more_keys = QString(R"("card": {"folder": "%1", "copy": true})").arg(ScratchPath("card"));
    if (type == 12) module.more_keys += R"(, "sensor": {"name": "Sig_3_1", "unit": "g", "sensitivity": 0.001})";
    const char* const speed = type % 2 == 0 ? "full" : "high";
    modules.push_back(OnUsb(module, QString(R"("speed": "%1", "replies": "%2")").arg(speed, replies)));
  }
  return modules;
}

class StaleReplies : public testing::TestWithParam<const char*> {};

TEST_P(StaleReplies, AreTakenForNoAnswerAndLeaveTheInputsOn) {
  const Rig rig(AllFamilies(GetParam()));
  for (const int type : kFamilies) {
    SCOPED_TRACE(type);
    CardCommand command = Pack(CommandCode::kReadFile, 0, std::to_array("LONG.DAT"));
    int size = sizeof command;
    ASSERT_EQ(QxSendCommand(type, 0, &command, &size), kOk);
    ASSERT_EQ(QxReceiveCommand(type, 0, &command, &size), kOk);
    // Given up: the next command is another's.
    DeviceInfoBlock block;
    EXPECT_EQ(QxGetInfo(type, 0, &block), kOk);
    command = {CommandCode::kPoll};
    ASSERT_EQ(QxSendCommand(type, 0, &command, &size), kOk);
    EXPECT_EQ(QxSetNextAmplifyADC(type, 0, 0, 1), kOk);
    ASSERT_EQ(QxReceiveCommand(type, 0, &command, &size), kOk);
    EXPECT_EQ(command.code, CommandCode::kPoll);
    EXPECT_EQ(QxGetInfo(type, 0, &block), kOk);
    EXPECT_EQ(block.adc_channel_mask, 1u);
    EXPECT_EQ(block.gain_code[0], 1);
  }
  Client client;
  for (int number = 1; number <= std::ssize(kFamilies); ++number) {
    EXPECT_TRUE(client.WaitForLevel(QString("Sig_%1_1").arg(number), 100, 100.0 * number, 2)) << number;
  }
}

INSTANTIATE_TEST_SUITE_P(Usb, StaleReplies, testing::Values("prompt", "late", "twice", "after part", "after other"),
                         [](const auto& info) {
                           std::string name = info.param;
                           std::ranges::replace(name, ' ', '_');
                           return name;
                         });

/// The replies to a raw command, of which there must be so many.
std::vector<CardCommand> Receive(int type, int dsp, int count) {
  std::vector<CardCommand> replies(count);
  for (CardCommand& reply : replies) {
    int size = sizeof reply;
    EXPECT_EQ(QxReceiveCommand(type, dsp, &reply, &size), kOk);
  }
  return replies;
}

TEST(ExclusiveAccess, LeavesARecordersFileToItsReaderAlone) {
  constexpr int kBlocks = 2000;
  WriteFile(ScratchPath("card/info.adc"), "");
  WriteFile(ScratchPath("card/LONG.DAT"), QByteArray(kBlocks * kPayloadBytes, 1));
  const CommandTrace trace;
  const Rig rig(OnUsb({.type = 17,
                       .bits = 32,
                       .inputs = {Ramp()},
                       .more_keys = QString(R"("gps": {}, "card": {"folder": "%1"})").arg(ScratchPath("card"))},
                      trace.Key()));
  const auto polls = [&] {
    return std::ranges::count(trace.Commands(), 773, [](const QByteArray& command) { return WordAt(command, 0); });
  };
  ASSERT_EQ(QxStartBufReadingUART(17, 0), kOk);
  ASSERT_TRUE(WaitFor([&] { return polls() > 3; }));
  ASSERT_EQ(QxExclusive1Open(17, 0), kOk);
  const auto before = polls();
  const CardCommand command = Pack(CommandCode::kReadFile, 0, std::to_array("LONG.DAT"));
  int size = sizeof command;
  ASSERT_EQ(QxSendCommand(17, 0, &command, &size), kOk);
  RunEventsFor(std::chrono::milliseconds(200));
  const std::vector<CardCommand> replies = Receive(17, 0, kBlocks + 3);
  EXPECT_EQ(std::ranges::count(replies, kPayloadBytes, &CardCommand::length), kBlocks);
  EXPECT_EQ(replies.back().code, CommandCode::kCloseFile);
  EXPECT_EQ(polls(), before);
  ASSERT_EQ(QxExclusive1Close(17, 0), kOk);
  EXPECT_TRUE(WaitFor([&] { return polls() > before; }));
}

TEST(ExclusiveAccess, LetsTheAttenuatorPassBehindTheRepliesThatAreDue) {
  constexpr int kFiles = 100;
  WriteFile(ScratchPath("card/info.adc"), "");
  for (int file = 1; file < kFiles; ++file) WriteFile(ScratchPath(QString("card/%1.DAT").arg(file)), "");
  const RigModule module{.type = 14,
                         .inputs = {Ramp()},
                         .dac_outputs = 1,
                         .dac_rate_hz = 200'000,
                         .more_keys = QString(R"("card": {"folder": "%1"})").arg(ScratchPath("card"))};
  const Rig rig({OnUsb(module), OnEthernet(module, OwnAddress())});
  for (const int dsp : {0, 67}) {
    SCOPED_TRACE(dsp);
    ASSERT_EQ(QxExclusive1Open(14, dsp), kOk);
    const CardCommand command{CommandCode::kListCard};
    int size = sizeof command;
    ASSERT_EQ(QxSendCommand(14, dsp, &command, &size), kOk);
    EXPECT_EQ(OtherUser(14, dsp).Ask("attenuate 0.25"), kOk);
    EXPECT_EQ(test::BlockOf(14, dsp).attenuation[0], 0.25);
    constexpr int kBytes = kFiles * sizeof(CardDirectoryEntry);
    const std::vector<CardCommand> replies = Receive(14, dsp, 1 + (kBytes - 1) / kPayloadBytes + 1);
    EXPECT_EQ(replies.front().length, kBytes);
    EXPECT_THAT(replies, Each(testing::Field(&CardCommand::code, CommandCode::kListCard)));
  }
}

TEST(ExclusiveAccess, HoldsUpNoStopForTheLengthOfAFile) {
  WriteFile(ScratchPath("card/info.adc"), "");
  ASSERT_TRUE(QFile(WriteFile(ScratchPath("card/LONG.DAT"), "")).resize(500'000'000));
  const CommandTrace trace;
  const Rig rig(OnUsb({.type = 14,
                       .inputs = {Ramp()},
                       .dac_outputs = 1,
                       .dac_rate_hz = 200'000,
                       .more_keys = QString(R"("card": {"folder": "%1"})").arg(ScratchPath("card"))},
                      trace.Key()));
  ASSERT_EQ(QxOpen(14, 0), kOk);
  OtherUser shaker(14, 0);
  ASSERT_EQ(shaker.Ask("play"), kOk);
  ASSERT_EQ(QxExclusive1Open(14, 0), kOk);
  CardCommand command = Pack(CommandCode::kReadFile, 0, std::to_array("LONG.DAT"));
  int size = sizeof command;
  ASSERT_EQ(QxSendCommand(14, 0, &command, &size), kOk);
  Receive(14, 0, 10);
  ExpectStop({&trace, 1}, [&] { shaker.Kill(); });
  // The copy is cut, and its reader hears of that before long.
  const auto begin = std::chrono::steady_clock::now();
  while (QxReceiveCommand(14, 0, &command, &size) == kOk) {
  }
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(3));
}

TEST(ExclusiveAccess, WhileAReplyDoesNotComeTheOutputsStopAndAreTurnedDown) {
  const CommandTrace traces[]{CommandTrace("0"), CommandTrace("1"), CommandTrace("2")};
  const auto modules = [&](const QString& fault) {
    const RigModule module{.type = 14, .inputs = {Ramp()}, .dac_outputs = 1, .dac_rate_hz = 200'000};
    return std::vector{OnUsb(module, traces[0].Key() + fault),
                       OnEthernet(module, OwnAddress(), traces[1].Key() + fault),
                       OnUsb(module, traces[2].Key() + fault)};
  };
  const Rig rig(modules(""));
  OtherUser shakers[]{{14, 0}, {14, 67}, {14, 1}};
  OtherUser readers[]{{14, 0}, {14, 67}, {14, 1}};
  for (OtherUser& shaker : shakers) ASSERT_EQ(shaker.Ask("play"), kOk);
  rig.Rewrite(modules(R"(, "silent": true)"));
  RunEventsFor(std::chrono::seconds(1));
  for (OtherUser& reader : readers) {
    ASSERT_EQ(reader.Ask("exclusive"), kOk);
    reader.WriteLine("clock");
  }
  RunEventsFor(std::chrono::milliseconds(300));
  shakers[2].WriteLine("attenuate 0.25");
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_TRUE(WaitFor([&] { return WordAt(traces[2].Commands().back(), 168) == 0x4000; }));
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(500));
  ExpectStop(std::span(traces).first(2), [&] {
    shakers[0].Kill();
    shakers[1].Kill();
  });
  EXPECT_NE(readers[0].ReadLine(), "0") << "it has waited all the time";
}

// The ADC's transfers take 1.6 and 1 s, and show only then how much has been played.
TEST(DacBuffer, NeverRunsDryBesideSlowInputs) {
  const RigModule modules[] = {OnUsb({.type = 9,
                                      .rate_hz = 5'000,
                                      .bits = 20,
                                      .inputs = {Dc(1)},
                                      .dac_outputs = 1,
                                      .dac_rate_hz = 200'000,
                                      .trace = ScratchPath("tosk")}),
                               OnEthernet({.type = 19,
                                           .rate_hz = 250,
                                           .bits = 32,
                                           .inputs = {Dc(1)},
                                           .dac_outputs = 1,
                                           .dac_rate_hz = 2'000,
                                           .trace = ScratchPath("tika")},
                                          OwnAddress())};
  const Rig rig(std::vector(std::begin(modules), std::end(modules)));
  for (const auto& [type, dsp] : {std::pair(9, 0), {19, 67}}) {
    std::int16_t* ring = nullptr;
    int words = 0;
    ASSERT_EQ(QxGetBufferDAC(type, dsp, &ring, &words), kOk);
    std::fill_n(ring, words, 10'000);
    ASSERT_EQ(AdcStartDac(type, dsp) | AdcStart(type, dsp), kOk);
  }
  for (const RigModule& module : modules) {
    std::vector<float> drive;
    ASSERT_TRUE(WaitFor([&] { return std::ssize(drive = Trace(module).Output(0).volts) > 5 * module.dac_rate_hz; }));
    const auto first = std::ranges::find_if(drive, [](float volts) { return volts > 0; });
    EXPECT_EQ(std::count(first, drive.end(), 0), 0) << module.type;
  }
}

TEST(DacBuffer, LetsNoSlowOutputTrail) {
  const struct {
    int type, dsp;
    double rate_hz, least_s, most_s;
    const char* keys = "";
  } cases[] = {{14, 0, 10'000, 0.1, 0.6},
               {15, 0, 10'000, 0.1, 0.6},
               {16, 0, 10'000, 0.1, 0.6},
               {17, 0, 5'000, 0.1, 0.6},
               {18, 0, 1'000, 0.5, 3},
               // These have buffers of a fixed length.
               {9, 0, 20'000, 0.3, 1.5},
               {14, 1, 10'000, 0.3, 0.6, R"("kind": 1)"},
               {14, 2, 10'000, 0.3, 0.6, R"("kind": 2)"},
               {14, 67, 25'000, 0.3, 0.6, R"("kind": 0)"}};
  std::vector<RigModule> modules;
  for (const auto& [type, dsp, rate_hz, least_s, most_s, keys] : cases) {
    const RigModule module{.type = type,
                           .serial = type + dsp,
                           .rate_hz = type == 16   ? 8'000.0
                                      : type == 18 ? 2'500
                                                   : 25'000,
                           .bits = type == 9    ? 20
                                   : type >= 16 ? 32
                                                : 16,
                           .inputs = {Ramp()},
                           .dac_outputs = 1,
                           .dac_rate_hz = rate_hz,
                           .dac_bits = type == 17 ? 32 : 16};
    modules.push_back(dsp == 67 ? OnEthernet(module, OwnAddress(), keys) : OnUsb(module, keys));
  }
  const Rig rig(modules);
  for (const auto& [type, dsp, rate_hz, least_s, most_s, keys] : cases) {
    SCOPED_TRACE(QString("%1 %2").arg(type).arg(dsp).toStdString());
    ASSERT_EQ(AdcStartDac(type, dsp), kOk);
    ASSERT_EQ(AdcStart(type, dsp), kOk);
    DeviceInfoBlock block;
    ASSERT_TRUE(WaitFor([&, type = type, dsp = dsp] {
      block = test::BlockOf(type, dsp);
      return block.adc_position > block.adc_rate_hz;
    }));
    const double ahead_s = block.dac_position / (rate_hz * block.dac_sample_words) -
                           block.adc_position / (block.adc_rate_hz * block.adc_sample_words);
    EXPECT_GE(ahead_s, least_s);
    EXPECT_LE(ahead_s, most_s);
    AdcStop(type, dsp);
  }
}

TEST(Attenuator, LowersARunningLoopWithoutARestart) {
  const Rig rig(OnUsb({.type = 14, .inputs = {Loop()}, .dac_outputs = 1, .dac_rate_hz = 200'000}));
  Client client;
  ASSERT_EQ(client.ConnectDac(0), 0);
  const int echo = client.WaitForChannel("Генератор 1");
  client.WaitSeconds(0, 0.1);
  const std::vector<float> sine = SineBlock(400'000, kToneHz / 200'000, 5000);
  double end_s = 0;
  ASSERT_TRUE(WaitFor([&] { return client.PutData(0, end_s = client.CurrentTime(echo) + 2.3, sine) == 0; }));
  const double loud = Rms(client.ReadAt(0, end_s - 1.7, 5000));
  const int counter = BlockOf(14).change_counter;

  ASSERT_EQ(client.SetAttenuation(0, 0.25), 0);
  EXPECT_NEAR(20 * std::log10(loud / Rms(client.ReadAt(0, end_s - 0.1, 5000))), 12.04, 0.05);
  EXPECT_EQ(BlockOf(14).change_counter, counter);
}

TEST(Unplugging, LeavesTheOtherModuleItsNumber) {
  const RigModule first = OnUsb({.type = 9, .serial = 10, .bits = 20, .inputs = {Dc(1)}});
  const RigModule second = OnUsb({.type = 9, .serial = 11, .bits = 20, .inputs = {Sine(kToneHz, 1)}});
  const Rig rig({first, second});
  Client client;
  ASSERT_EQ(client.QuanChan(), 2);
  rig.Rewrite(second);
  ASSERT_TRUE(WaitFor([&] { return client.Kind(0) == dataport::ChannelKind::kGone; }));
  EXPECT_EQ(QxOpen(9, 0), kNotReady);
  EXPECT_EQ(client.NumDSP(1), 1);
  client.WaitSeconds(1, 0.05);
  ExpectTone(client, 1);

  rig.Rewrite({second, first});
  // Until then the channel shows its last samples.
  ASSERT_TRUE(WaitFor([&] { return client.NumDSP(0) == 0; }));
  EXPECT_TRUE(client.WaitForLevel("Sig_1_1", 100, 1000, 0.1));
}

TEST(Silence, AtStartUpIsJournalledOnceAndHoldsUpNoOtherModuleForLong) {
  const Rig rig({OnUsb({.type = 14, .serial = 1, .inputs = {Dc(1)}}, R"("silent": true)"), OnUsb({.inputs = {Dc(1)}})});
  EXPECT_EQ(QxOpen(15, 0), kOk);
  EXPECT_EQ(QxOpen(14, 0), kNotReady);
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Tezo (стенд, №1) не отвечает, код 0x480000") == 1; }));
}

TEST(Silence, InAMeasurementHoldsUpTheOtherModulesOnlyOnce) {
  const auto modules = [](const QString& wire_keys) {
    return std::vector{
        OnUsb({.type = 9, .serial = 1, .bits = 20, .inputs = {Dc(1)}}),
        OnUsb({.type = 14, .serial = 2, .rate_hz = 250'000, .inputs = QStringList(8, Dc(1))}, R"("kind": 2)"),
        OnUsb({.serial = 3, .inputs = {Dc(1)}, .dac_outputs = 1, .dac_rate_hz = 200'000}, wire_keys)};
  };
  const Rig rig(modules(""));
  Client client;
  const int fast = client.WaitForChannel("Sig_2_1");
  ASSERT_EQ(client.ConnectDac(0), 0);
  client.WaitForChannel("Генератор 1");
  client.WaitSeconds(fast, 0.1);
  rig.Rewrite(modules(R"("silent": true)"));
  DeviceInfoBlock unused;
  ASSERT_TRUE(WaitFor([&] { return QxGetInfo(15, 0, &unused) != kOk; }));
  ASSERT_EQ(QxSetNextAmplifyADC(9, 0, 0, 1), kOk);
  ASSERT_TRUE(WaitFor([] { return CountInJournal("АЦП не запускается, typeADC 15") == 1; }));
  EXPECT_EQ(CountInJournal("ЦАП не запускается, typeADC 15"), 1);
  // Its ring holds a second: if a start took longer, its samples would be lost and all would begin anew, without end.
  client.WaitSeconds(fast, 3);
  EXPECT_EQ(CountInJournal("acqserver: потеряны данные"), 0);
  EXPECT_LT(client.CurrentTime(client.WaitForChannel("Sig_3_1")), client.WorkingTime())
      << "the samples of its last run are shown once more";

  rig.Rewrite(modules(""));
  ASSERT_TRUE(WaitFor([&] { return QxGetInfo(15, 0, &unused) == kOk; }));
  ASSERT_EQ(QxSetNextAmplifyADC(15, 0, 0, 1), kOk);
  client.WaitSeconds(client.WaitForChannel("Sig_3_1"), 0.1);
}

TEST(Silence, WhileTheServerLooksForModulesCostsOneThatComesMeanwhileNoInputs) {
  const RigModule first{.type = 8, .serial = 1, .inputs = {Dc(1)}, .dac_outputs = 1};
  const RigModule second{.type = 9, .serial = 2, .inputs = {Dc(1)}, .dac_outputs = 1};
  const auto silent = [](const QString& wire_keys) {
    return OnUsb({.type = 17, .serial = 3, .rate_hz = 50'000, .bits = 32, .inputs = {Dc(1)}}, wire_keys);
  };
  const Rig rig(silent(""));
  Client client;
  client.WaitSeconds(0, 0.1);
  rig.Rewrite({second, silent(R"("silent": true)")});
  ASSERT_TRUE(WaitFor([] { return CountInJournal("acqserver: Open ADC typeADC 17") == 2; }));
  rig.Rewrite({first, second, silent(R"("silent": true)")});
  EXPECT_TRUE(WaitFor([] { return CountInJournal("acqserver: Open ADC typeADC 8") > 0; }));
}

TEST(Silence, OfAModuleThatIsAskedForItsStateInterruptsNobody) {
  const auto modules = [](const QString& wire_keys) {
    return std::vector{OnUsb({.serial = 1, .inputs = {Dc(1)}}),
                       OnUsb({.type = 12, .serial = 2, .inputs = {Dc(1)}}, wire_keys)};
  };
  const Rig rig(modules(""));
  Client client;
  const int other = client.WaitForChannel("Sig_2_1");
  client.WaitSeconds(other, 0.1);
  const auto breaks = CountInJournal("сбор данных прерван");
  rig.Rewrite(modules(R"("silent": true)"));
  DeviceInfoBlock unused;
  ASSERT_TRUE(WaitFor([&] { return QxGetInfo(12, 0, &unused) != kOk; }));
  client.WaitSeconds(other, 2);
  client.WaitSeconds(0, 0.1);
  EXPECT_EQ(CountInJournal("сбор данных прерван"), breaks);

  // Its own switches are heard of again.
  rig.Rewrite(modules(""));
  ASSERT_TRUE(WaitFor([&] { return QxGetInfo(12, 0, &unused) == kOk; }));
}

TEST(Streams, StopOnTheWireWhenTheirStarterIsKilled) {
  const CommandTrace trace;
  const Rig rig(OnUsb({.rate_hz = 50'000, .inputs = {Ramp()}}, trace.Key()));
  ASSERT_EQ(QxOpen(15, 0), kOk);
  Process starter("module_peer");
  starter.WriteLine("start");
  ASSERT_EQ(starter.ReadLine(), "0");
  const std::size_t started = trace.Commands().size();
  EXPECT_EQ(WordAt(trace.Commands().back(), 4), 1);
  starter.Kill();
  ASSERT_TRUE(WaitFor([&] { return trace.Commands().size() > started; }));
  EXPECT_EQ(WordAt(trace.Commands()[started], 0), 18);
  EXPECT_EQ(WordAt(trace.Commands()[started], 4), 0xFFFF);
}

TEST(Streams, AreStoppedAsSoonAsTheirModuleHearsAgain) {
  const CommandTrace trace;
  const auto module = [&](const QString& fault) {
    return OnUsb({.type = 14, .inputs = {Ramp()}, .dac_outputs = 1, .dac_rate_hz = 200'000}, trace.Key() + fault);
  };
  const Rig rig(module(""));
  ASSERT_EQ(QxOpen(14, 0), kOk);
  OtherUser shaker(14, 0);
  ASSERT_EQ(shaker.Ask("play"), kOk);
  rig.Rewrite(module(R"(, "deaf": true)"));
  RunEventsFor(std::chrono::seconds(1));
  shaker.Kill();
  RunEventsFor(std::chrono::milliseconds(500));
  DeviceInfoBlock unused;
  EXPECT_NE(QxGetInfo(14, 0, &unused), kOk) << "this question waits until the first stop has been given up";
  ExpectStop({&trace, 1}, [&] {
    rig.Rewrite(module(""));
    RunEventsFor(std::chrono::seconds(2));
  });
}

TEST(TestBench, APlantItsTraceAndTheWatchdogWorkThroughADriver) {
  const RigModule module = OnUsb({.type = 17,
                                  .rate_hz = 50'000,
                                  .bits = 32,
                                  .inputs = {Loop(0, 2, 0, {Lag(0.01)}), LineLoop(3), Ramp()},
                                  .dac_outputs = 1,
                                  .dac_rate_hz = 50'000,
                                  .dac_bits = 32,
                                  .channels = {{"Стол", "g", 0.1}},
                                  .trace = ScratchPath("trace")});
  const Rig rig(module);
  Client client;
  ASSERT_EQ(client.ConnectDac(0), 0);
  const int echo = client.WaitForChannel("Генератор 1");
  client.WaitSeconds(0, 0.1);
  // So long that it passes the place where a ring of the usual length would end.
  ASSERT_TRUE(WaitFor(
      [&] { return client.PutData(0, client.CurrentTime(echo) + 12.4, std::vector<float>(600'000, 500)) == 0; }));
  ASSERT_EQ(QxSetDigOutEnable(17, 0, 1 << 3), kOk);
  ASSERT_EQ(QxSetBitDigOutput(17, 0, 3), kOk);
  EXPECT_TRUE(client.WaitForLevel("Sig_1_2", 100, 1000, 0.01));
  EXPECT_TRUE(client.WaitForLevel("Стол", 100, 10, 0.001));

  std::int16_t* ring = nullptr;
  int words = 0;
  ASSERT_EQ(QxGetBufferDAC(17, 0, &ring, &words), kOk);
  const auto server = static_cast<pid_t>(ProcessesInHome("acqserver").at(0));
  const double server_stopped_s = client.CurrentTime(2);
  ::kill(server, SIGSTOP);
  ASSERT_TRUE(WaitFor([] { return !BlockOf(17).dac_running; }));
  const double stopped_s = TraceClock();
  EXPECT_EQ(std::count(ring, ring + words, 0), words);
  const Trace trace(module);
  EXPECT_NEAR(trace.OutputBetween(0, stopped_s - 2, stopped_s).Peak(), 0.5, 1e-6);
  EXPECT_EQ(trace.OutputBetween(0, stopped_s + 0.5, stopped_s + 0.6).Peak(), 0);

  // What the inputs have measured up to then is sound.
  ::kill(server, SIGCONT);
  const std::vector<float> ramp = client.ReadAt(2, server_stopped_s + 1, 10'000);
  const double step = ramp[1] - ramp[0];
  const auto leaps = [=](double a, double b) { return !(std::abs(b - a - step) < step / 2 || b - a < -32'000 * step); };
  const auto first_leap = std::ranges::adjacent_find(ramp, leaps);
  EXPECT_EQ(first_leap, ramp.end()) << first_leap - ramp.begin();
}

TEST(DigitalLines, ThatWentOnWithoutAnAnswerGoOff) {
  const auto modules = [](const QString& fault) {
    return std::vector{OnUsb({.type = 14, .inputs = {Ramp()}}, fault),
                       OnUsb({.type = 17, .rate_hz = 25'000, .bits = 32, .inputs = {Ramp()}}, fault)};
  };
  const Rig rig(modules(""));
  OtherUser users[]{{14, 0}, {17, 0}};
  ASSERT_EQ(QxOpen(14, 0), kOk);
  rig.Rewrite(modules(R"("silent": true)"));
  RunEventsFor(std::chrono::seconds(1));
  for (OtherUser& user : users) user.WriteLine("lines 5");
  for (OtherUser& user : users) EXPECT_NE(user.ReadLine(), "0");
  for (OtherUser& user : users) user.Kill();
  rig.Rewrite(modules(""));
  for (const int type : {14, 17}) {
    DeviceInfoBlock block;
    ASSERT_TRUE(WaitFor([&] { return QxGetInfo(type, 0, &block) == kOk; }));
    EXPECT_EQ(block.digital_output, 0u) << type;
  }
}

TEST(DigitalLines, OfAKilledProgramAreNotSwitchedOnAgainByTheNextSettings) {
  const CommandTrace traces[]{CommandTrace("0"), CommandTrace("1")};
  const auto modules = [&](const QString& fault) {
    return std::vector{OnUsb({.type = 14, .inputs = {Ramp()}}, traces[0].Key() + fault),
                       OnUsb({.type = 17, .rate_hz = 25'000, .bits = 32, .inputs = {Ramp()}}, traces[1].Key() + fault)};
  };
  const auto lines = [&](int module) { return WordAt(traces[module].Commands().back(), 220); };
  const Rig rig(modules(""));
  OtherUser users[]{{14, 0}, {17, 0}};
  for (OtherUser& user : users) ASSERT_EQ(user.Ask("lines 5"), kOk);
  ASSERT_EQ(QxOpen(14, 0), kOk);
  rig.Rewrite(modules(R"(, "silent": true)"));
  RunEventsFor(std::chrono::seconds(1));
  for (OtherUser& user : users) user.Kill();
  for (const int module : {0, 1}) EXPECT_TRUE(WaitFor([&] { return lines(module) == 0; }));
  rig.Rewrite(modules(""));
  EXPECT_EQ(QxSetNextAmplifyADC(14, 0, 0, 1) | QxSetNextAmplifyADC(17, 0, 0, 1), kOk);
  for (const int module : {0, 1}) EXPECT_EQ(lines(module), 0);
}

}  // namespace
}  // namespace qelora::test
