#include "recording/writer/record.h"

#include <numeric>
#include <thread>

#include "formats/signal_header.h"
#include "recording/writer/clocks.h"
#include "recording/writer/recorder.h"
#include "records.h"
#include "server/shared/server_info.h"
#include "server/shared/shared_state.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/fake_clock.h"
#include "support/rig.h"

namespace qelora::writer {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

/// Records of published channels, whose samples and pace are the test's.
class Records : public testing::Test {
 protected:
  Record Make(const QStringList& names, TimeSpan span) {
    std::vector<Channel> channels;
    for (const QString& name : names) {
      const int index = client_.WaitForChannel(name);
      channels.push_back(ReadChannels(client_).at(index));
    }
    return MakeOf(channels, span);
  }
  Record MakeOf(std::vector<Channel> channels, TimeSpan span) {
    MeasureLags(client_, channels);
    return {client_, disk_, folder_, channels, span, [this](const QString& text) {
              if (warnings_.empty()) bytes_at_first_warning_ = test::ReadFile(folder_ + "sig0001.ana").size();
              warnings_.push_back(text.toStdString());
            }};
  }

  /// Each sample is its own number, from 1.
  void Publish(test::Publisher& publisher, const QString& name, int first, int count) {
    std::vector<float> samples(count);
    std::iota(samples.begin(), samples.end(), static_cast<float>(first + 1));
    const double end_s = publisher.Append(samples);
    client_.WaitUntil(client_.WaitForChannel(name), end_s);
  }

  const test::Rig rig_{{.inputs = {test::Dc(1)}}};
  test::Client client_;
  SampleWriter disk_;
  const QString folder_ = test::ScratchPath("record/");
  std::vector<std::string> warnings_;
  qsizetype bytes_at_first_warning_ = -1;
};

TEST_F(Records, EveryRateGetsItsExactSamplesBesideExistingPairs) {
  test::Publisher slow("slow", 5), odd("odd", 25), fast("fast", 4'005);
  Publish(slow, "slow", 0, 60);
  Publish(odd, "odd", 0, 300);
  Publish(fast, "fast", 0, 48'060);
  test::WriteFile(folder_ + "sig0002.ana", "old");

  Record record = Make({"slow", "odd", "fast"}, {1, 11});
  for (int tick = 0; tick < 20; ++tick) record.Tick(100);
  disk_.Finish();
  EXPECT_FALSE(record.IsOpen());
  for (const auto& [file, rate] : {std::pair{"sig0001.ana", 5}, {"sig0003.ana", 25}, {"sig0004.ana", 4'005}}) {
    std::vector<float> expected(10 * rate);
    std::iota(expected.begin(), expected.end(), rate + 1.0f);
    EXPECT_TRUE(Samples(folder_ + file) == expected) << file;
  }
  EXPECT_EQ(test::ReadFile(folder_ + "sig0002.ana"), "old");
  const QDateTime start = formats::SignalHeader::Read(folder_ + "sig0001.anp").value().Start().value();
  EXPECT_LE(start.toSecsSinceEpoch(), client_.StartTimeByClock() + 1 + 0.1) << "a slow channel stands first";
  EXPECT_THAT(warnings_, testing::IsEmpty());
}

TEST_F(Records, OverwrittenDataAreAGapThatIsToldBeforehand) {
  test::Publisher fast("fast", 1'000'000);
  for (int first = 0; first < 300'000; first += 100'000) Publish(fast, "fast", first, 100'000);
  Record record = Make({"fast"}, {0, 0.3});
  record.Tick(100);
  record.Close();

  const std::vector<float> samples = Samples(folder_ + "sig0001.ana");
  EXPECT_EQ(samples.size(), 300'000);
  for (std::size_t n = 0; n < samples.size(); ++n) {
    ASSERT_THAT(samples[n], testing::NanSensitiveFloatEq(n < 50'000 ? NAN : static_cast<float>(n + 1))) << n;
  }
  EXPECT_THAT(warnings_, ElementsAre(HasSubstr("стерта"), HasSubstr("с 0.000 по 0.050 с (все каналы).")));
  EXPECT_EQ(bytes_at_first_warning_, 0);
}

TEST_F(Records, EachSampleLiesAtItsTimeAndAGapIsToldOnceForAllItsChannels) {
  test::Publisher late("late", 100), skipping("skipping", 1000);
  late.Skip(13);
  Publish(late, "late", 13, 87);
  Publish(skipping, "skipping", 0, 125);
  skipping.Skip(10);
  Publish(skipping, "skipping", 135, 465);
  skipping.Skip(1);
  Publish(skipping, "skipping", 601, 399);
  Record record = Make({"late", "skipping"}, {0, 1});
  record.Tick(100);
  record.Close();
  for (const auto& [file, gaps] : {std::pair("sig0001.ana", 13), {"sig0002.ana", 11}}) {
    const std::vector<float> samples = Samples(folder_ + file);
    EXPECT_EQ(std::ranges::count_if(samples, [](float sample) { return std::isnan(sample); }), gaps) << file;
    for (std::size_t n = 0; n < samples.size(); ++n) {
      EXPECT_THAT(samples[n], testing::AnyOf(testing::IsNan(), n + 1)) << file;
    }
  }
  EXPECT_THAT(warnings_, ElementsAre(HasSubstr("с 0.000 по 0.135 с (все каналы), с 0.600 по 0.601 с («skipping»).")));
}

TEST_F(Records, AShortGapIsNotToldAsLongAsThatOfAChannelWhichBeganLater) {
  test::Publisher whole("whole", 100), later("later", 100);
  Publish(whole, "whole", 0, 80);
  whole.Skip(5);
  Publish(whole, "whole", 85, 15);
  later.Skip(85);
  Publish(later, "later", 85, 15);
  Record record = Make({"whole", "later"}, {0, 1});
  record.Tick(100);
  record.Close();
  EXPECT_THAT(warnings_, ElementsAre(HasSubstr("с 0.000 по 0.850 с («later»), с 0.800 по 0.850 с («whole»).")));
}

TEST_F(Records, AChannelThatFallsSilentIsClosedAloneWithAllItGave) {
  test::Publisher silent("silent", 100), living("living", 100);
  Publish(silent, "silent", 0, 13);
  Record record = Make({"living", "silent"}, {0, 1});
  for (int tick = 0; tick < 10; ++tick) {
    Publish(living, "living", 10 * tick, 10);
    record.Tick(3);
  }
  disk_.Finish();
  EXPECT_FALSE(record.IsOpen());
  EXPECT_EQ(SampleCount(folder_ + "sig0001.ana"), 100);
  EXPECT_EQ(SampleCount(folder_ + "sig0002.ana"), 13);
  EXPECT_THAT(warnings_, ElementsAre(HasSubstr("«silent»")));
}

TEST_F(Records, AChannelWhoseLineBrokeLongBeforeHoldsUpNoRecordOfOthers) {
  test::Publisher lost("lost", 100), living("living", 100);
  Publish(lost, "lost", 0, 100);
  Publish(living, "living", 0, 100);
  lost.SetStatus(0, dataport::ChannelKind::kCutOff);
  const auto count_files = [&](const QStringList& names, double begin_s) {
    return Make(names, {begin_s, begin_s + 1}).Files().size() / 2;
  };
  EXPECT_EQ(count_files({"lost", "living"}, 80), 2) << "it may soon be back";
  EXPECT_EQ(count_files({"lost", "living"}, 100), 1);
  EXPECT_EQ(count_files({"lost"}, 100), 1) << "nothing else is there to be recorded";
}

TEST_F(Records, ATwinThatCameUnseenIsNotRecordedForAChannelThatHasLeft) {
  auto chosen = std::make_unique<test::Publisher>("chosen", 100);
  chosen->SetID(0, 77);
  Record running = Make({"chosen"}, {0, 1});
  const std::vector<Channel> seen = {ReadChannels(client_).at(client_.WaitForChannel("chosen"))};
  test::Publisher twin("twin", 100);
  twin.SetID(0, 77);
  client_.WaitForChannel("twin");
  chosen.reset();
  client_.WaitForNoChannel("chosen");

  running.HandOver(ReadChannels(client_));
  EXPECT_TRUE(MakeOf(seen, {0, 1}).Files().isEmpty());
  EXPECT_THAT(warnings_, ElementsAre(HasSubstr("«chosen» из"), HasSubstr("«chosen» недоступен")));
}

TEST(Clocks, AModuleThatSamplesRarelyIsNotTakenForALateOne) {
  const test::Rig rig({{.inputs = {test::Dc(1)}}, {.type = 17, .serial = 7, .rate_hz = 2, .inputs = {test::Dc(1)}}});
  test::Client client;
  client.WaitUntil(1, 3);
  std::vector<Channel> channels = ReadChannels(client);
  ASSERT_EQ(channels.size(), 2);
  EXPECT_LT(std::min(channels[0].rate_hz, channels[1].rate_hz), 3);
  for (int look = 0; look < 60; ++look) {
    MeasureLags(client, channels);
    for (const Channel& channel : channels) ASSERT_EQ(channel.lag_s, 0) << channel.rate_hz;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
}

/// Two channels as after thirty days, in which the second one's clock has lost 100 ppm. Each sample is its own number.
class StrayedRecords : public Records {
 protected:
  static constexpr int kPresentS = 1000;
  static constexpr int kRateHz = 100;

  struct Clocked {
    explicit Clocked(const QString& name, int behind_s)
        : publisher(name, kRateHz), behind_s(behind_s), published((kPresentS - behind_s) * kRateHz) {
      publisher.Skip(published);
    }
    void PublishUntil(double now_s) {
      const int count = static_cast<int>((now_s - behind_s) * kRateHz) - published;
      if (count <= 0) return;
      std::vector<float> samples(count);
      std::iota(samples.begin(), samples.end(), static_cast<float>(published));
      const double end_s = publisher.Append(samples);
      EXPECT_TRUE(test::WaitFor([&] { return publisher.CurrentTime(publisher.IdChanVirt(0)) >= end_s; }));
      published += count;
    }
    test::Publisher publisher;
    int behind_s;
    int published;
  };

  void SetUp() override {
    auto& time_zero_s = state_->ledger().time_zero_uptime_s;
    time_zero_s = time_zero_s - kPresentS + client_.WorkingTime();
    present_.emplace("present", 0);
    behind_.emplace("behind", 259);
    WaitForStray();
  }

  double Publish() {
    const double now_s = client_.WorkingTime();
    for (Clocked* channel : {&*present_, &*behind_}) channel->PublishUntil(now_s);
    return now_s;
  }
  void WaitForStray() {
    ASSERT_TRUE(test::WaitFor([&] {
      Publish();
      const int index = client_.WaitForChannel("behind");
      return std::lround(client_.StartTimeByClock(index) - client_.StartTimeByClock()) == behind_->behind_s;
    }));
  }
  /// Samples of the second channel, as the first numbers them.
  std::vector<float> SamplesBehind(const QString& file) const {
    std::vector<float> samples = Samples(file);
    for (float& sample : samples) sample += static_cast<float>(behind_->behind_s * kRateHz);
    return samples;
  }

  const std::unique_ptr<server::SharedState> state_ = server::SharedState::Open();
  std::optional<Clocked> present_, behind_;
};

TEST_F(StrayedRecords, AllFilesHoldTheSameStretchOfRealTimeHoweverTheRecordEnds) {
  const double begin_s = std::floor(Publish());
  const QDateTime now = QDateTime::currentDateTime();
  Record whole = Make({"present", "behind"}, {begin_s, begin_s + 1});
  Record stopped = Make({"present", "behind"}, {begin_s, begin_s + 1000});
  while (Publish() < begin_s + 1.5) {
    whole.Tick(1000);
    stopped.Tick(1000);
  }
  whole.Tick(1000);
  stopped.CatchUp();
  disk_.Finish();
  EXPECT_FALSE(whole.IsOpen());
  EXPECT_EQ(SampleCount(folder_ + "sig0001.ana"), kRateHz);
  EXPECT_GE(SampleCount(folder_ + "sig0003.ana"), 1.4 * kRateHz);
  for (const auto& [first, second] : {std::pair("sig0001.", "sig0002."), {"sig0003.", "sig0004."}}) {
    EXPECT_EQ(SamplesBehind(folder_ + second + "ana"), Samples(folder_ + first + "ana"));
    for (const char* pair : {first, second}) {
      EXPECT_NEAR(now.secsTo(formats::SignalHeader::Read(folder_ + pair + "anp").value().Start().value()), 0, 1.01);
    }
  }
  EXPECT_THAT(warnings_, testing::IsEmpty());

  present_->PublishUntil(client_.WorkingTime() + 3);
  stopped.CatchUp();
  EXPECT_THAT(warnings_, ElementsAre(testing::AllOf(HasSubstr("«behind» (3."), testing::Not(HasSubstr("«present»")))));
}

TEST_F(StrayedRecords, ASeriesFollowsTheClocksAndItsFilesJoin) {
  const double begin_s = std::floor(Publish());
  Record record = Make({"present", "behind"}, {begin_s, begin_s + 6});
  behind_->behind_s += 2;
  WaitForStray();
  record.FollowClocks();
  while (Publish() < begin_s + 6.1) record.Tick(1000);
  record.Tick(1000);
  std::vector<Channel> channels = ReadChannels(client_);
  std::erase_if(channels, [](const Channel& channel) { return !channel.from_program; });
  record.HandOnLags(channels);
  Record next(client_, disk_, folder_, channels, {begin_s + 6, begin_s + 7}, [](const QString&) {});
  while (Publish() < begin_s + 7.1) next.Tick(1000);
  next.Tick(1000);
  disk_.Finish();
  EXPECT_EQ(SampleCount(folder_ + "sig0001.ana"), 6 * kRateHz);
  EXPECT_EQ(SampleCount(folder_ + "sig0002.ana"), 4 * kRateHz);
  EXPECT_EQ(SamplesBehind(folder_ + "sig0004.ana"), Samples(folder_ + "sig0003.ana"));
  EXPECT_EQ(Samples(folder_ + "sig0002.ana").back() + 1, Samples(folder_ + "sig0004.ana").front());
}

TEST_F(Records, AChannelThatSamplesRarelyIsNotTakenForASilentOne) {
  const test::Publisher rare("rare", 0.001f);
  Record record = Make({"rare"}, {0, 1000});
  for (int tick = 0; tick < 10; ++tick) record.Tick(3);
  EXPECT_TRUE(record.IsOpen());
  EXPECT_THAT(warnings_, testing::IsEmpty());
}

TEST_F(Records, AHeaderIsThatOfItsOwnChannelHoweverTheListShiftsMeanwhile) {
  std::optional<test::Publisher> leaving(std::in_place, "leaving", 100);
  const test::Publisher recorded("recorded", 100, "g"), neighbour("neighbour", 100, "V");
  client_.WaitForChannel("neighbour");
  const Channel chosen = ReadChannels(client_).at(client_.WaitForChannel("recorded"));
  const Channel absent{.ref = {.id = 77}, .name = "absent"};
  const Record record(client_, disk_, folder_, {absent, chosen}, {0, 1}, [&](const QString&) {
    leaving.reset();
    client_.WaitForNoChannel("leaving");
  });
  EXPECT_EQ(formats::SignalHeader::Read(folder_ + "sig0001.anp")->Text("CONVERT"), "g");
}

TEST_F(Records, ATwinDoesNotHideThatAChannelIsNoLongerRecorded) {
  test::Publisher recorded("recorded", 100), twin("twin", 100);
  for (test::Publisher* publisher : {&recorded, &twin}) publisher->SetID(0, 4321);
  Record record = Make({"recorded"}, {0, 1});
  const std::vector<Channel> listed = ReadChannels(client_);
  record.HandOver({listed.at(client_.WaitForChannel("recorded"))});
  EXPECT_THAT(warnings_, testing::IsEmpty());
  record.HandOver({listed.at(client_.WaitForChannel("twin"))});
  EXPECT_THAT(warnings_, ElementsAre(HasSubstr("recorded")));
}

TEST_F(Records, AChannelThatTakesAnothersPlaceIsNotRecordedForIt) {
  auto leaving = std::make_unique<test::Publisher>("leaving", 100);
  test::Publisher staying("staying", 100);
  Publish(staying, "staying", 0, 100);
  Record record = Make({"leaving"}, {0, 1});
  leaving.reset();
  client_.WaitForNoChannel("leaving");
  record.CatchUp();
  disk_.Finish();
  EXPECT_EQ(SampleCount(folder_ + "sig0001.ana"), 0);
}

TEST_F(Records, AFileGetsNothingOfAnotherSignalUnitOrTimeZeroButGoesOnWithItsOwn) {
  const auto state = server::SharedState::Open();
  test::Publisher redescribed("redescribed", 100), turned("turned", 100), begun_anew("begun anew", 100);
  for (test::Publisher* publisher : {&redescribed, &turned, &begun_anew}) {
    const QString name = client_.Commentary(publisher->IdChanVirt(0));
    const auto describe = [&](const QString& present, const QString& unit) {
      publisher->VrtChnInfo(0, present, unit, 100, 10'000, 1, 1);
      EXPECT_TRUE(test::WaitFor([&] { return client_.Conversion(client_.WaitForChannel(present)) == unit; }));
    };
    Publish(*publisher, name, 0, 50);
    Record record = Make({name}, {0, 1});
    record.Tick(100);
    if (publisher == &begun_anew) {
      state->ledger().time_zeros.Add(1);
    } else {
      const QString present = publisher == &turned ? "turned to another input" : name;
      describe(present, publisher == &turned ? "mV" : "g");
      Publish(*publisher, present, 50, 25);
      record.Tick(100);
      describe(name, "mV");
    }
    record.Tick(100);
    Publish(*publisher, name, 75, 25);
    record.Tick(100);
    record.CatchUp();
    record.Close();
  }
  for (const char* file : {"sig0001.ana", "sig0002.ana"}) {
    const std::vector<float> samples = Samples(folder_ + file);
    ASSERT_EQ(samples.size(), 100) << file;
    for (int n = 0; n < 100; ++n) {
      EXPECT_THAT(samples[n], testing::NanSensitiveFloatEq(n < 50 || n >= 75 ? n + 1 : NAN)) << file << ' ' << n;
    }
  }
  EXPECT_EQ(SampleCount(folder_ + "sig0003.ana"), 50);
}

TEST_F(Records, ASeriesAlsoClosesTheEarlierRecordInWhichAChannelHasTurnedToAnotherSignal) {
  test::LivePublisher meter("meter", 100, [](std::int64_t) { return 1.0f; });
  client_.WaitUntil(client_.WaitForChannel("meter"), 1);
  int started = 0;
  Recorder recorder(client_);
  QObject::connect(&recorder, &Recorder::Started, &recorder, [&] { ++started; });
  recorder.SetOrder({.channels = ReadChannels(client_), .duration_s = 2, .continuous = true});
  recorder.StartRecordFiles(folder_, std::chrono::steady_clock::now());
  ASSERT_TRUE(test::WaitFor([&] { return started == 1; }));
  meter.VrtChnInfo(0, "turned to another input", "mV", 100, 10'000, 1, 1);
  ASSERT_TRUE(test::WaitFor([&] { return started == 2; }));
  recorder.SetOrder({.channels = ReadChannels(client_), .duration_s = 1000, .continuous = true});
  recorder.Restart();
  EXPECT_EQ(WaitForRecords(1).front(), folder_);
}

TEST_F(Records, AnHourAsleepIsPassedBeforeTheServerOverwritesWhatFollows) {
  constexpr int kTicksOfAFastRing = 10'000 / 30;
  test::Publisher woken("woken", 100);
  woken.Skip(360'000);
  Publish(woken, "woken", 360'000, 100);
  Record record = Make({"woken"}, {0, 3601});
  for (int tick = 0; tick < kTicksOfAFastRing; ++tick) record.Tick(kTicksOfAFastRing);
  disk_.Finish();
  EXPECT_FALSE(record.IsOpen());
}

TEST(Series, GoesOnAtThePresentAfterALongSleepButLeavesOutNothingWhenItIsLateForAnotherReason) {
  using namespace std::chrono_literals;
  const test::Rig rig({.inputs = {test::Dc(1)}, .dac_outputs = 1});
  test::Client client;
  const auto state = server::SharedState::Open();
  for (const auto& [asleep, leaves_out] : {std::pair(200s, true), {30s, false}, {0s, false}}) {
    SCOPED_TRACE(asleep.count());
    test::FakeClock clock;  // It only goes on while the computer sleeps.
    QStringList folders;
    Recorder recorder(client, clock);
    QObject::connect(&recorder, &Recorder::Started, &recorder, [&](const QString& folder) { folders << folder; });
    recorder.SetOrder({.channels = {ReadChannels(client).front()}, .duration_s = 10, .continuous = true});
    recorder.StartRecordFiles(NextRecordFolder(), std::chrono::steady_clock::now());
    ASSERT_TRUE(test::WaitFor([&] { return folders.size() == 1; }));

    auto& time_zero_s = state->ledger().time_zero_uptime_s;
    time_zero_s = time_zero_s - 200;
    clock.Advance(asleep);
    dataport::CDataportCtrl generator;  // The modules begin again when it takes the output.
    ASSERT_EQ(generator.ConnectDac(0), 0);
    ASSERT_TRUE(test::WaitFor([&] {
      const std::vector<float> samples = Samples(folders.back() + "sig0001.ana");
      return folders.size() > 1 && !samples.empty() && !std::isnan(samples.back());
    }));
    EXPECT_EQ(folders.size() < 10, leaves_out) << folders.size();
  }
}

TEST_F(Records, NoGpsTextIsLostBetweenTheRecordsThatFollowAChangeOfTheChannels) {
  QStringList folders;
  Recorder recorder(client_);
  QObject::connect(&recorder, &Recorder::Started, &recorder, [&](const QString& folder) { folders << folder; });
  recorder.SetOrder({.channels = ReadChannels(client_), .duration_s = 1000, .continuous = true});
  recorder.StartRecordFiles(folder_, std::chrono::steady_clock::now());
  ASSERT_TRUE(test::WaitFor([&] { return folders.size() == 1; }));
  QByteArray sent;
  for (const auto go_on : {&Recorder::Restart, &Recorder::CutShort}) {
    const auto before = folders.size();
    sent += "$BEFORE\r\n$AFTER\r\n";
    client_.PutDataGPS("$BEFORE\r\n");
    (recorder.*go_on)();
    ASSERT_TRUE(test::WaitFor([&] { return folders.size() > before; }));
    client_.PutDataGPS("$AFTER\r\n");
    EXPECT_TRUE(test::WaitFor([&] { return test::ReadFile(folders.back() + "GPSData.log").endsWith("$AFTER\r\n"); }));
  }
  QByteArray logged;
  for (const QString& folder : folders) logged += test::ReadFile(folder + "GPSData.log");
  EXPECT_EQ(logged, sent);
}

}  // namespace
}  // namespace qelora::writer
