// The list of channels and the times of their samples.

#include <semaphore>
#include <set>

#include "formats/time_code.h"
#include "gateways/mbbridge/publisher.h"
#include "gateways/mbbridge/sample_timeline.h"
#include "scenario.h"
#include "server/shared/shared_state.h"

namespace qelora::mbbridge {
namespace {

ChannelRecord NamedRecord(const char* name, int node, int base_register = 0, float rate_hz = 10) {
  ChannelRecord record{.board_serial = 1, .node = node, .base_register = base_register, .rate_hz = rate_hz};
  std::strcpy(record.name, name);
  return record;
}

TEST(ChannelList, EachSavedRecordStandsForOnePresentChannelAndTakesItsValues) {
  const QString path = test::ScratchPath("list");
  const std::vector before{NamedRecord("away", 9), NamedRecord("twin", 3), NamedRecord("no rate", 4, 0, NAN)};
  ASSERT_TRUE(WriteChannelList(path, MergeChannelList({}, before)));
  const std::vector present{NamedRecord("twin", 3, 0, 50), NamedRecord("twin", 3, 38), NamedRecord("new", 2)};

  QStringList list;
  std::set<int> ids;
  for (const auto& [record, source, id] : MergeChannelList(ReadChannelList(path), present)) {
    list << QString("%1 %2 %3 Hz ").arg(record.position).arg(record.name).arg(record.rate_hz) +
                (record.is_present ? QString::number(source.value()) : "absent");
    ids.insert(id);
  }
  EXPECT_THAT(list, testing::ElementsAre("0 new 10 Hz 2", "1 twin 50 Hz 0", "2 twin 10 Hz 1", "3 away 10 Hz absent"));
  EXPECT_EQ(ids.size(), 4u);
  EXPECT_EQ(test::ReadFile(path).at(472), 0);
  EXPECT_TRUE(ReadChannelList(test::WriteFile(path, test::ReadFile(path).first(477))).empty());
}

class Timeline : public testing::Test {
 protected:
  using Kind = SampleRead::Kind;

  static constexpr float kRateHz = 100;

  /// What is shown when that is read.
  std::optional<std::vector<float>> Place(double now_s, Kind kind, std::vector<float> samples,
                                          std::optional<SampleBatch::Mark> mark = {}) {
    const Time now(std::chrono::duration_cast<Time::duration>(std::chrono::duration<double>(now_s)));
    const std::vector reads{SampleRead{kind, now, samples.size()}};
    SampleBatch batch{0, std::move(samples), reads, mark};
    const std::span<const PlacedSamples> placed = timeline_->Place(batch, {kTimeZeroS, now_s, now});
    end_s_ = placed.empty() ? std::nullopt : std::optional(placed.front().end_s);
    return placed.empty() ? std::nullopt : std::optional(placed.front().samples);
  }

  /// Lets a sensor whose clock is off by that factor run, and returns how many samples more than it makes are shown.
  std::int64_t Run(double from_s, double to_s, Kind kind = Kind::kRest, double factor = 1) {
    std::int64_t made = 0;
    std::int64_t shown = 0;
    for (double now_s = from_s; now_s < to_s; now_s += 0.15) {
      const auto due = static_cast<std::int64_t>((now_s - from_s) * kRateHz * factor) - made;
      made += due;
      if (const auto placed = Place(now_s, kind, std::vector<float>(due))) shown += std::ssize(*placed);
      EXPECT_NEAR(end_s_.value_or(now_s), now_s, 1.1);
    }
    return shown - made;
  }

  static constexpr double kTimeZeroS = 1000.5;

  std::optional<SampleTimeline> timeline_ = SampleTimeline(kRateHz, true);
  std::optional<double> end_s_;
};

TEST_F(Timeline, ASensorGainsOrLosesSamplesOnlyToKeepWithinASecondOfTheServersClock) {
  const struct {
    bool follows;
    double factor;
    int least;
    int most;
  } cases[] = {{true, 1, 0, 0}, {true, 1.01, -250, -150}, {true, 0.99, 150, 250}, {false, 1.003, 0, 0}};
  for (const auto& [follows, factor, least, most] : cases) {
    timeline_.emplace(kRateHz, follows);
    const std::int64_t more = Run(10, 310, Kind::kRest, factor);
    EXPECT_GE(more, least) << factor;
    EXPECT_LE(more, most) << factor;
  }
}

TEST_F(Timeline, APresentValueStandsForTheTimeSinceTheLastButForNoBreak) {
  EXPECT_THAT(Place(10, Kind::kValue, {1}), testing::Optional(testing::ElementsAre(1)));
  EXPECT_THAT(Place(10.03, Kind::kValue, {2}), testing::Optional(testing::ElementsAre(2, 2, 2)));
  for (const double time_s : {10.06, 16.0}) {
    if (time_s < 11) Place(10.05, Kind::kLost, {});
    EXPECT_THAT(Place(time_s, Kind::kValue, {3}), testing::Optional(testing::ElementsAre(3)));
    EXPECT_NEAR(end_s_.value(), time_s, 1e-9);
  }
  timeline_.emplace(0.1f, true);
  Place(15, Kind::kValue, {1});
  EXPECT_THAT(Place(35.1, Kind::kValue, {2}), testing::Optional(testing::ElementsAre(2, 2))) << "a little late";
}

TEST_F(Timeline, AStreamThatWasHeldUpGoesOnWhereItWasAndOneThatLostSamplesLeavesAGap) {
  for (const bool was_held_up : {true, false}) {
    timeline_.emplace(kRateHz, true);
    EXPECT_EQ(Run(10, 20, Kind::kStream), 0);
    const double stopped_s = end_s_.value();
    Place(28, Kind::kStream, std::vector<float>(was_held_up ? 810 : 10));
    std::optional<std::vector<float>> placed;
    for (double now_s = 28.15; !placed && now_s < 30; now_s += 0.15) {
      placed = Place(now_s, Kind::kStream, std::vector<float>(15));
    }
    const double begin_s = end_s_.value() - dataport::TimeOfSample(std::ssize(*placed), kRateHz);
    EXPECT_NEAR(begin_s, was_held_up ? stopped_s : 27.9, 0.1);
  }
}

TEST_F(Timeline, ASensorThatWasWithoutPowerForAMomentLeavesAGap) {
  Run(10, 20);
  std::optional<std::vector<float>> placed;
  for (double now_s = 21; !placed && now_s < 22; now_s += 0.1)
    placed = Place(now_s, Kind::kRest, std::vector<float>(10));
  ASSERT_TRUE(placed);
  EXPECT_NEAR(end_s_.value() - dataport::TimeOfSample(std::ssize(*placed), kRateHz), 20.9, 0.03);
}

TEST_F(Timeline, ASlowSensorWhosePowerFlickersStaysWithinASample) {
  timeline_.emplace(5.0f, true);
  for (int read = 0; read < 75; ++read) {
    const double now_s = 10 + read / 5.0;
    Place(now_s, Kind::kRest, std::vector<float>(read % 15 == 14 ? 0 : 1));
    EXPECT_NEAR(end_s_.value_or(now_s), now_s, 0.201) << read;
  }
}

TEST_F(Timeline, ASensorWhosePowerFlickersAgainAndAgainStaysWithinTwoSamples) {
  constexpr float kSlowRateHz = 20;
  for (int phase = 0; phase < 10; ++phase) {
    timeline_.emplace(kSlowRateHz, true);
    double on_s = 9;
    double next_on_s = 20 + phase * 0.013;
    int given = 0;
    for (double now_s = 10; now_s < 60; now_s += 1.1 / kSlowRateHz) {
      if (now_s > next_on_s) {  // Off for 20 ms, and what it kept is gone.
        on_s = std::exchange(next_on_s, next_on_s + 2.72);
        given = 0;
      }
      const auto made_s = [&] { return on_s + (given + 1) / kSlowRateHz; };
      std::vector<float> samples;
      for (; made_s() <= std::min(now_s, next_on_s - 0.02); ++given) samples.push_back(static_cast<float>(made_s()));
      const auto placed = Place(now_s, Kind::kRest, samples).value_or(std::vector<float>());
      for (std::size_t n = 0; n < placed.size(); ++n) {
        if (std::isnan(placed[n])) continue;
        const double shown_s = *end_s_ - dataport::TimeOfSample(std::ssize(placed) - 1 - n, kSlowRateHz);
        ASSERT_NEAR(shown_s, placed[n], 2 / kSlowRateHz) << phase;
      }
    }
  }
}

TEST_F(Timeline, AReadThatComesALittleLaterAfterALossDoesNotMoveASlowSensorsSamples) {
  timeline_.emplace(10.0f, true);
  int given = 0;
  double now_s = 10;
  const auto read = [&](double pause_s) {
    now_s += pause_s;
    const int made = static_cast<int>((now_s - 10) * 10);
    Place(now_s, Kind::kRest, std::vector<float>(made - std::exchange(given, made)));
  };
  for (int reads = 0; reads < 30; ++reads) read(0.11);
  const double late_s = end_s_.value() - given / 10.0;
  Place(now_s += 0.11, Kind::kLost, {});
  given = static_cast<int>((now_s - 10) * 10);
  do read(0.12);
  while (!end_s_);
  EXPECT_NEAR(end_s_.value() - given / 10.0, late_s, 1e-6);
}

TEST_F(Timeline, WhatLiesBetweenLostRepliesIsMissingWhenTheLastMayHaveBeenShort) {
  Run(10, 20.05);
  Place(20.05, Kind::kRest, std::vector<float>(10));
  Place(20.15, Kind::kLost, {});  // With 10 samples,
  Place(20.32, Kind::kPart, std::vector<float>(16, 1));
  Place(20.37, Kind::kLost, {});  // and with 6, which together are as many as a whole reply has.
  Place(20.55, Kind::kRest, std::vector<float>(18, 2));
  EXPECT_THAT(Place(20.7, Kind::kRest, std::vector<float>(15, 2)), testing::Optional(testing::Each(2)));
  EXPECT_NEAR(end_s_.value(), 20.7, 0.02);
}

TEST_F(Timeline, SamplesLieRightWhenItShowsLaterWhatOneOfSeveralLostRepliesHad) {
  Run(10, 20);
  Place(20.05, Kind::kRest, std::vector<float>(15));
  int given = 2005;  // Hundredths of a second.
  const auto give = [&](double now_s, Kind kind, int count) {
    std::vector<float> samples(count);
    for (float& sample : samples) sample = static_cast<float>(++given) / 100;
    return Place(now_s, kind, samples);
  };
  const auto lose = [&](double now_s, int count) {
    Place(now_s, Kind::kLost, {});
    given += count;
  };
  lose(20.08, 3);
  lose(20.11, 3);
  Place(20.08, Kind::kTaken, std::vector<float>(3));
  lose(20.5, 16);
  Place(20.11, Kind::kTaken, std::vector<float>(3));
  give(20.9, Kind::kPart, 16);
  lose(20.92, 0);  // It has not heard that request.
  for (const double now_s : {21.0, 21.02, 21.04}) give(now_s, Kind::kPart, 16);
  give(21.05, Kind::kRest, 14);
  std::optional<std::vector<float>> placed;
  for (int read = 1; !placed && read < 10; ++read) placed = give(21.05 + read / 20.0, Kind::kRest, 5);
  ASSERT_TRUE(placed);
  for (std::size_t n = 0; n < placed->size(); ++n) {
    if (std::isnan((*placed)[n])) continue;
    EXPECT_NEAR(*end_s_ - dataport::TimeOfSample(std::ssize(*placed) - 1 - n, kRateHz), (*placed)[n], 0.03);
  }
}

TEST_F(Timeline, AMarkMovesTheTimeUnlessItIsBeforeTimeZero) {
  const std::vector<float> samples(10);
  EXPECT_TRUE(Place(4, Kind::kPart, samples, SampleBatch::Mark{1003, 4}));
  EXPECT_NEAR(end_s_.value(), 2.55, 1e-9);
  EXPECT_TRUE(Place(4.1, Kind::kPart, samples, SampleBatch::Mark{999, 4}));
  EXPECT_NEAR(end_s_.value(), 2.65, 1e-9);
}

TEST_F(Timeline, ATelegramIsFoundWhereverItStandsInWhatAFastSensorGave) {
  constexpr float kFastRateHz = 200'000;
  for (const int index : {100, 9'990, 20'000, 29'900}) {
    timeline_.emplace(kFastRateHz, true);
    Place(3.8, Kind::kRest, {0});
    std::vector<std::int32_t> words(30'000);
    formats::EncodeTimeCodeBits(std::span(words).subspan(index, formats::kTimeCodeStringWords), 1003, 0, 0);
    std::vector<float> samples(words.size());
    std::ranges::transform(words, samples.begin(), [](std::int32_t word) { return std::bit_cast<float>(word); });
    Place(4, Kind::kRest, samples);
    EXPECT_NEAR(end_s_.value(), 2.5 + dataport::TimeOfSample(std::ssize(samples) - index, kFastRateHz), 1e-6) << index;
  }
}

TEST_F(Timeline, AGapBesideSamplesIsNoTelegram) {
  Run(10, 20);
  std::vector<std::int32_t> words(formats::kTimeCodeStringWords);
  formats::EncodeTimeCodeBits(words, 5000, 0, 0);
  std::vector<float> samples(words.size());
  std::ranges::transform(words, samples.begin(), [](std::int32_t word) { return std::bit_cast<float>(word); });
  Place(20.1, Kind::kLost, {});
  Place(20.5, Kind::kTaken, std::vector<float>(50));
  Place(20.9, Kind::kRest, samples);
  EXPECT_NEAR(end_s_.value(), 20.9, 0.02);
}

TEST(Publisher, KeepsAChannelWhenTheServersLocksAreHeldAndWhatWaitsWhenTimeZeroGetsAnotherName) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  ChannelExchange exchange;
  const auto ring = std::make_shared<SampleRing>(10);
  exchange.SetLive({{NamedRecord("c", 2), {0, 2}, true, ring}});
  dataport::CDataportCtrl port(nullptr, {.keeps_identities = true});
  Publisher publisher(&port, exchange, {});
  const auto push = [&](SampleRead::Kind kind, std::vector<float> samples) {
    std::ignore = ring->Append(samples, kind, platform::SystemClock().Now());
    publisher.PushSensorData();
  };
  publisher.PushSensorData();
  const int channel = client.WaitForChannel("c (2)");
  client.WaitSeconds(0, 1);
  push(SampleRead::Kind::kPart, std::vector<float>(5, 1));
  client.PointAllInfo().start_time.seconds += 10;
  push(SampleRead::Kind::kRest, std::vector<float>(5, 2));
  client.WaitSeconds(0, 0.2);
  publisher.PushSensorData();
  client.WaitUntil(channel, 1);
  const double end_s = client.CurrentTime(channel);
  const auto has_all = testing::ElementsAre(1, 1, 1, 1, 1, 2, 2, 2, 2, 2);
  EXPECT_THAT(client.ReadAt(channel, end_s, 10), has_all);

  std::binary_semaphore is_locked(0);
  std::binary_semaphore may_end(0);
  std::jthread holder([&] {
    const auto state = server::SharedState::Open();
    std::vector<std::unique_lock<platform::RobustMutex>> locks;
    for (auto& holdings : state->ledger().holdings) locks.emplace_back(holdings.mutex);
    is_locked.release();
    may_end.acquire();
  });
  is_locked.acquire();
  push(SampleRead::Kind::kRest, {3});
  may_end.release();
  holder.join();
  publisher.PushSensorData();
  EXPECT_THAT(client.ReadAt(channel, end_s, 10), has_all) << "it has lost its past";
}

TEST(Publisher, DoesNotRepublishWhatTheServerCannotTake) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  std::vector<LiveChannel> live;
  for (int node = 0; node < 280; ++node) {
    live.push_back({NamedRecord("c", node), {0, node}, true, std::make_shared<SampleRing>(10)});
    live.back().record.reference = NAN;
  }
  ChannelExchange exchange;
  exchange.SetLive(live);
  dataport::CDataportCtrl port(nullptr, {.keeps_identities = true});
  Publisher publisher(&port, exchange, {});
  publisher.PushSensorData();
  EXPECT_EQ(client.QuanChan(), 271);

  // A republication would drop these.
  const Time start = platform::SystemClock().Now();
  for (int cycle = 1; cycle <= 3; ++cycle) {
    for (const LiveChannel& channel : live)
      std::ignore = channel.ring->Append(std::array{float(cycle)}, SampleRead::Kind::kValue,
                                         start + cycle * std::chrono::milliseconds(100));
    publisher.PushSensorData();
  }
  EXPECT_TRUE(test::WaitFor([&] {
    std::array<float, 3> newest{};
    return client.GetData(270, 0, client.CurrentTime(270), newest) == 0 && newest == std::array{1.f, 2.f, 3.f};
  }));
}

}  // namespace
}  // namespace qelora::mbbridge
