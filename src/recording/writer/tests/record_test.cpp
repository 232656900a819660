#include "recording/writer/record.h"

#include <numeric>

#include "formats/signal_header.h"
#include "records.h"
#include "server/shared/server_info.h"
#include "server/shared/shared_state.h"
#include "support/client/client.h"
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

TEST_F(Records, ChannelsWhoseClocksHaveStrayedForDaysAreRecordedWithTheirTrueStart) {
  // As after thirty days, in which the second one has lost 100 ppm.
  constexpr int kPresentS = 1000;
  constexpr int kBehindS = 259;
  constexpr int kRateHz = 100;
  const auto state = server::SharedState::Open();
  auto& time_zero_s = state->ledger().time_zero_uptime_s;
  time_zero_s = time_zero_s - kPresentS + client_.WorkingTime();
  test::Publisher present("present", kRateHz), behind("behind", kRateHz);
  present.Skip(kPresentS * kRateHz);
  behind.Skip((kPresentS - kBehindS) * kRateHz);
  const auto publish = [&](int count) {
    Publish(present, "present", 0, count);
    Publish(behind, "behind", 0, count);
  };
  publish(10);
  ASSERT_TRUE(test::WaitFor([&] {
    return client_.StartTimeByClock(client_.WaitForChannel("behind")) > client_.StartTimeByClock() + kBehindS - 2;
  }));
  Record record = Make({"present", "behind"}, {kPresentS, kPresentS + 1});
  const QDateTime now = QDateTime::currentDateTime();
  for (int tick = 0; tick < 10; ++tick) {
    publish(10);
    record.Tick(3);
  }
  EXPECT_TRUE(record.IsOpen()) << "the slower one goes on";
  Publish(behind, "behind", 0, kBehindS * kRateHz);
  record.Tick(3);
  disk_.Finish();
  EXPECT_FALSE(record.IsOpen());
  for (const auto& [number, late_s] : {std::pair(1, 0), {2, kBehindS}}) {
    const QString pair = QString("%1sig%2.").arg(folder_).arg(number, 4, 10, QChar('0'));
    EXPECT_EQ(SampleCount(pair + "ana"), kRateHz);
    EXPECT_NEAR(now.secsTo(formats::SignalHeader::Read(pair + "anp").value().Start().value()), late_s, 1.01);
  }
}

TEST_F(Records, AChannelThatSamplesRarelyIsNotTakenForASilentOne) {
  const test::Publisher rare("rare", 0.001f);
  Record record = Make({"rare"}, {0, 1000});
  for (int tick = 0; tick < 10; ++tick) record.Tick(3);
  EXPECT_TRUE(record.IsOpen());
  EXPECT_THAT(warnings_, testing::IsEmpty());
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

}  // namespace
}  // namespace qelora::writer
