#include "graphs/stripchart/recorder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <random>

#include "graphs/stripchart/channel_clocks.h"
#include "server/shared/ring_layout.h"
#include "support/signals.h"

namespace qelora::stripchart {
namespace {

using Wave = std::function<double(double time_s)>;

Wave Cosine(double hz, double peak, double lag_degrees = 0, double offset = 0) {
  return [=](double t) { return offset + peak * std::cos(2 * std::numbers::pi * (hz * t - lag_degrees / 360)); };
}

/// A recorder on computed signals, begun at 3 s unless told otherwise. A wave is NaN in its gaps.
class Desk : public RowSignals {
 public:
  struct Input {
    Kind kind;
    Wave wave;
    float rate_hz = 25'000;
    bool is_in_service = true;
    double stalls_at_s = HUGE_VAL;
    double lost_block_end_s = -1;
    double clock_loss_s = 0;
  };

  Desk(std::vector<Input> all_inputs, double interval_s, double reference_hz = 50, double begun_s = 3)
      : inputs(std::move(all_inputs)), now_s(begun_s) {
    RecordingPlan plan{{}, interval_s, reference_hz};
    for (const Input& input : inputs) plan.rows.push_back({input.kind, {}, input.rate_hz, 10'000, 0.3f, 0.001f});
    recorder.emplace(plan, *this);
  }

  /// The points that come until then.
  std::vector<std::vector<float>> RunTo(double time_s) {
    now_s = time_s;
    while (recorder->Advance()) {
    }
    std::vector<std::vector<float>> points;
    while (auto next = recorder->TakePoints()) points.push_back(next->values);
    return points;
  }

  std::vector<Input> inputs;
  double now_s;
  std::optional<Recorder> recorder;

 private:
  std::optional<double> NewestTime(int row) override {
    const Input& input = inputs[row];
    if (!input.is_in_service) return std::nullopt;
    const double reached_s = std::clamp(now_s - input.clock_loss_s, 0.0, input.stalls_at_s);
    return input.rate_hz < 1 ? std::floor(reached_s * input.rate_hz) / input.rate_hz : reached_s;
  }
  double OriginTime(int) override { return 0; }
  double ClockLoss(int row) override { return inputs[row].clock_loss_s; }
  double ServerTime() override { return now_s; }
  Read ReadBlock(int row, int decade, std::int64_t& end, std::span<float> block) override {
    const Input& input = inputs[row];
    if (end == input.lost_block_end_s * input.rate_hz) return Read::kLost;
    const double step_s = server::kDecadeFactors[decade] / input.rate_hz;
    for (std::int64_t k = -std::ssize(block); float& sample : block)
      sample = input.wave(double(end) / input.rate_hz + step_s * double(k++));
    return std::ranges::any_of(block, [](float sample) { return std::isnan(sample); }) ? Read::kHasGap : Read::kDone;
  }
};

TEST(Recorder, EachKindReadsItsFigureFromTheFirstPoint) {
  // A quarter of the time at 5, else at 1: its peak, amplitude and √2 × RMS all differ.
  const Wave pulses = [](double t) { return std::lround(t * 25'000) % 500 < 125 ? 5000 : 1000; };
  const double rms = 1000 * std::sqrt(3);
  const auto db = [](double level) { return 20 * std::log10(level / 0.001); };
  const double expected[kKinds] = {rms,      2000,     3000,     4000, 2000, db(rms), db(rms * std::sqrt(2)),
                                   db(3000), db(4000), db(2000), 50,   3000, 44.64};
  std::vector<Desk::Input> inputs;
  for (int kind = 0; kind < kKinds; ++kind) inputs.push_back({Kind{kind}, pulses});
  const auto points = Desk(inputs, 1).RunTo(5);
  ASSERT_EQ(points.size(), 2);
  for (const auto& point : points) {
    for (int kind = 0; kind < kKinds; ++kind) EXPECT_NEAR(point[kind], expected[kind], 0.005) << "kind " << kind;
  }
}

TEST(Recorder, ARippleSurvivesALargeConstantAndDecibelsAreOfTheMagnitude) {
  const auto points = Desk({{Kind::kRms, Cosine(50.37, 1, 0, 9000)},
                            {Kind::kRmsDb, Cosine(0, 0, 0, 1234.567)},
                            {Kind::kDcDb, Cosine(0, 0, 0, -7)}},
                           5)
                          .RunTo(8);
  ASSERT_EQ(points.size(), 1);
  EXPECT_NEAR(points[0][0], std::sqrt(0.5), 1e-3);
  EXPECT_EQ(points[0][1], 0);
  EXPECT_NEAR(points[0][2], 20 * std::log10(7 / 0.001), 1e-3);
}

TEST(Recorder, FrequenciesBelowTheBlocksReadTrueUntilTheyStop) {
  constexpr double kStopS = 9;
  for (const double interval_s : {0.2, 1.0}) {
    for (const double hz : {0.5, 3.0}) {
      const Wave tone = Cosine(hz, 1000);
      const Wave stopping = [=](double t) { return tone(std::min(t, kStopS)); };
      const Wave mark = [=](double t) { return t < kStopS && std::fmod(hz * t, 1) < 0.02 ? 5000 : 0; };
      Desk desk({{Kind::kFrequency, stopping, 5000}, {Kind::kRpm, stopping, 50'000}, {Kind::kRpm, mark, 5000}},
                interval_s, 50, kStopS - 4);
      for (const auto& point : desk.RunTo(kStopS)) {
        ASSERT_NEAR(point[0], hz, 0.002 * hz) << interval_s;
        for (const int row : {1, 2}) ASSERT_NEAR(point[row], 60 * hz, 0.12 * hz) << interval_s;
      }
      EXPECT_EQ(desk.RunTo(kStopS + 6).back(), std::vector(3, 0.0f)) << interval_s;
    }
  }
}

TEST(Recorder, TheCurveOfAShaftThatCoastsDownFallsAlsoWithHumBetweenItsPulses) {
  const Wave mark = [](double t) { return std::fmod(10 * t - 0.15 * t * t, 1) < 0.02 ? 5000 : Cosine(50, 20)(t); };
  float rpm = 600;
  for (const auto& point : Desk({{Kind::kRpm, mark}}, 0.1).RunTo(30)) {
    EXPECT_LT(point[0], rpm + 15);
    rpm = point[0];
  }
}

TEST(Recorder, HumBetweenSlowPulsesIsNoFrequencyButAWeakToneAfterAStrongOneIs) {
  const Wave pulses = [](double t) { return (std::fmod(t, 1) < 0.02 ? 5000 : 0) + Cosine(40, 20)(t); };
  const Wave tone = [](double t) { return Cosine(50, t < 6 ? 5000 : 50)(t); };
  for (const double interval_s : {0.1, 0.5, 1.0}) {
    for (const auto& point : Desk({{Kind::kFrequency, pulses}, {Kind::kFrequency, tone}}, interval_s).RunTo(12)) {
      ASSERT_NEAR(point[0], 1, 0.01) << interval_s;
      ASSERT_NEAR(point[1], 50, 0.5) << interval_s;
    }
  }
}

TEST(Recorder, ABeatingToneHasAFrequencyAlsoWhereItIsWeak) {
  const Wave beat = [](double t) { return Cosine(50, 1000)(t) * Cosine(0.25, 1)(t); };
  for (const auto& point : Desk({{Kind::kFrequency, beat}}, 1).RunTo(20)) EXPECT_GT(point[0], 20);
}

TEST(Recorder, TheNoiseAndHumOfAStandingShaftGiveNoRevolutions) {
  PhaseReference phase(50, 25'000);
  RowMeter meter({.kind = Kind::kRpm, .rate_hz = 25'000, .max_level = 10'000, .min_level = 0.3f}, phase);
  std::vector<float> noise = test::GaussianNoise(25'000);
  for (float& sample : noise) sample = 5000 + 2 * sample;
  for (const std::vector<float>& signal : {noise, test::SineBlock(25'000, 0.002, 5)}) {
    EXPECT_FALSE(meter.Add(signal, 0));
    EXPECT_FALSE(meter.AddLonger(signal, 1));
  }
}

TEST(Recorder, PhaseRowsOfAnyRateStandStillAndAverageAcrossTheCut) {
  std::mt19937 random(7);
  const Wave opposite = Cosine(50.25, 100, 180);
  const Wave noisy = [&](double t) { return opposite(t) + std::normal_distribution(0.0, 30.0)(random); };
  const auto points = Desk({{Kind::kPhase, Cosine(50.25, 100, 30), 50'000},
                            {Kind::kPhase, Cosine(50.25, 100, -75), 3333.3f},
                            {Kind::kPhase, noisy, 2500}},
                           2, 50.25)
                          .RunTo(19);
  ASSERT_EQ(points.size(), 8);
  for (const auto& point : points) {
    EXPECT_NEAR(point[0], 30, 0.05);
    EXPECT_NEAR(point[1], -75, 0.05);
    EXPECT_NEAR(std::abs(point[2]), 180, 1);
  }
}

TEST(Recorder, PointsKeepPaceWithTheAxisAlsoInSilenceAndAfterASeek) {
  for (const double interval_s : {0.1, 0.25, 1.5, 12.0}) {
    Desk desk({{Kind::kFrequency, Cosine(50, 0.1), 100}}, interval_s, 50, 5);
    const auto points = desk.RunTo(125.01);
    EXPECT_EQ(points, std::vector(std::lround(120 / interval_s), std::vector{0.0f})) << interval_s;
    desk.recorder->StartAt(10);
    EXPECT_EQ(desk.RunTo(70.01).size(), std::lround(60 / interval_s)) << interval_s;
  }
}

TEST(Recorder, ALongIntervalMissesNoBurst) {
  for (const double at_s : {4.0, 9.3, 14.0, 19.9}) {
    const Wave burst = [=](double t) { return t >= at_s && t < at_s + 0.1 ? 1000 : 0; };
    const auto points = Desk({{Kind::kPeak, burst}}, 20).RunTo(23);
    ASSERT_EQ(points.size(), 1);
    EXPECT_NEAR(points[0][0], 1000, 10) << at_s;
  }
}

TEST(Recorder, AChannelWithFewerSamplesThanStepsGivesItsNewestOnes) {
  for (const double interval_s : {0.1, 1.0, 5.0}) {
    const auto points = Desk({{.kind = Kind::kDc, .wave = Cosine(0, 5), .rate_hz = 0.5}}, interval_s, 50, 4).RunTo(14);
    EXPECT_EQ(points, std::vector(std::lround(10 / interval_s), std::vector{5.0f})) << interval_s;
  }
}

TEST(Recorder, ATimeThatIsSetBackLeavesNoGapWhereASlowRowHadYetToCome) {
  Desk desk({{Kind::kDc, Cosine(0, 3), 100}, {Kind::kDc, Cosine(0, 5), 0.5}}, 1);
  EXPECT_EQ(desk.RunTo(51.5).size(), 47);
  EXPECT_EQ(desk.RunTo(10).size(), 0);
}

TEST(Recorder, AReadingAMinuteIsEnough) {
  Desk desk({{Kind::kDc, Cosine(0, 3), 100}, {Kind::kDc, Cosine(0, 5), 1 / 60.0f}}, 5, 50, 60);
  std::vector<std::vector<float>> points;
  for (double now_s = 61; now_s < 400; ++now_s) {
    for (const auto& point : desk.RunTo(now_s)) points.push_back(point);
  }
  ASSERT_GE(points.size(), 55);
  for (std::size_t i = 0; i < points.size(); ++i) EXPECT_EQ(points[i], (std::vector<float>{3, 5})) << i;
}

TEST(Recorder, ALostBlockCountsForNothing) {
  const Desk::Input input{.kind = Kind::kDc, .wave = Cosine(0, 5), .rate_hz = 100, .lost_block_end_s = 5};
  EXPECT_EQ(Desk({input}, 3).RunTo(6).at(0)[0], 5);
  EXPECT_TRUE(std::isnan(Desk({input}, 1).RunTo(6).at(1)[0]));
}

TEST(Recorder, OnlyAnIntervalThatIsMostlyMissingGivesAGap) {
  const auto gaps_of = [](Kind kind, double hz, double gap_from_s, double gap_to_s) {
    const Wave tone = Cosine(hz, 1000, 0, 3000);
    const Wave wave = [=](double t) { return t >= gap_from_s && t < gap_to_s ? NAN : tone(t); };
    std::vector<int> gaps;
    const auto points = Desk({{Kind::kDc, Cosine(0, 5)}, {kind, wave}}, 1, 50, 0).RunTo(6);
    EXPECT_EQ(points.size(), 6);
    for (int i = 0; i < std::ssize(points); ++i) {
      if (std::isnan(points[i][1]))
        gaps.push_back(i + 1);
      else
        EXPECT_NEAR(points[i][1], kind == Kind::kFrequency ? hz : 3000, 0.01 * points[i][1]) << i;
    }
    return gaps;
  };
  EXPECT_EQ(gaps_of(Kind::kDc, 50, 0, 0.003), std::vector<int>()) << "begins after another module";
  EXPECT_EQ(gaps_of(Kind::kDc, 50, 2.2, 2.4), std::vector<int>());
  EXPECT_EQ(gaps_of(Kind::kDc, 50, 2.2, 2.9), std::vector{3});
  EXPECT_EQ(gaps_of(Kind::kDc, 50, 1.9, 4.1), (std::vector{2, 3, 4}));
  EXPECT_EQ(gaps_of(Kind::kFrequency, 1.7, 2.2, 2.4), (std::vector{1, 3})) << "without a whole period";
}

TEST(Recorder, AnotherIntervalGoesOnWhereTheLastOneHasEnded) {
  Desk desk({{Kind::kDc, [](double t) { return t; }}}, 0.1);
  const auto first_after = [&](double now_s, double recorded_s) {
    desk.now_s = now_s;
    desk.recorder.emplace(RecordingPlan{{{Kind::kDc, {}, 25'000, 10'000, 0.3f, 0.001f}}, 0.1}, desk, recorded_s);
    return desk.RunTo(now_s + 1).at(0)[0] + 0.1;  // A block is two steps long.
  };
  EXPECT_NEAR(desk.RunTo(3.96).back()[0] + 0.1, 3.9, 1e-3);
  const double recorded_s = desk.recorder->RecordedTime();
  EXPECT_NEAR(first_after(3.96, recorded_s), 4, 1e-3);
  EXPECT_NEAR(first_after(4.03, recorded_s), 4, 1e-3);
  EXPECT_NEAR(first_after(4.03, 500), 4.1, 1e-3) << "that was another time";
}

TEST(Recorder, ARowOutOfServiceOrFarBehindGivesGapsAndHoldsNobodyUp) {
  Desk desk(std::vector(3, Desk::Input{Kind::kDc, Cosine(0, 5), 100}), 1);
  desk.inputs[1].is_in_service = false;
  desk.inputs[2].stalls_at_s = 5;
  EXPECT_EQ(desk.RunTo(34).size(), 2);
  const auto late = desk.RunTo(36);
  ASSERT_EQ(late.size(), 31);
  EXPECT_EQ(late.back()[0], 5);
  EXPECT_TRUE(std::isnan(late.back()[1]) && std::isnan(late.back()[2]));

  desk.inputs[1].is_in_service = true;
  desk.inputs[2].stalls_at_s = HUGE_VAL;
  EXPECT_EQ(desk.RunTo(37), std::vector(1, std::vector(3, 5.0f)));
  for (Desk::Input& input : desk.inputs) input.is_in_service = false;
  EXPECT_EQ(desk.RunTo(40).size(), 3);
}

TEST(Recorder, ARowWhoseClockHasFallenFarBehindIsNotLate) {
  Desk desk({{Kind::kDc, Cosine(0, 5), 100}, {.kind = Kind::kDc, .wave = Cosine(0, 5), .rate_hz = 100}}, 1);
  desk.inputs[1].clock_loss_s = 45;
  EXPECT_EQ(desk.RunTo(100), std::vector(52, std::vector(2, 5.0f)));
}

TEST(Recorder, ALateRowStaysInItsLineWhenOthersWereTakenWithoutIt) {
  const Wave clock = [](double t) { return t; };
  Desk desk({{Kind::kDc, clock, 100}, {.kind = Kind::kDc, .wave = clock, .rate_hz = 100, .stalls_at_s = 5}}, 1);
  EXPECT_EQ(desk.RunTo(8).size(), 2);
  for (int line = 0; line < 3; ++line) EXPECT_TRUE(std::isnan(desk.recorder->TakeRest().value().values[1]));
  desk.inputs[1].stalls_at_s = HUGE_VAL;
  const auto points = desk.RunTo(10);
  ASSERT_EQ(points.size(), 2);
  for (const auto& point : points) EXPECT_EQ(point[1], point[0]);
}

TEST(Recorder, WhatWaitsForALateRowOutlastsItsOwnRow) {
  const Wave wave = [](double t) { return t >= 5 && t < 6 ? NAN : 3; };
  Desk desk({{Kind::kDc, wave, 100}, {.kind = Kind::kDc, .wave = Cosine(0, 5), .stalls_at_s = 4}}, 1);
  EXPECT_EQ(desk.RunTo(8).size(), 1);
  desk.inputs[0].is_in_service = false;
  EXPECT_EQ(desk.RunTo(28).size(), 0);
  const auto expect_line = [&](const std::optional<IntervalPoints>& line, double end_s, bool has_value) {
    ASSERT_TRUE(line) << end_s;
    EXPECT_EQ(line->values[0] == 3, has_value) << end_s;
    EXPECT_EQ(line->age_s, 28 - end_s);
  };
  expect_line(desk.recorder->TakeRest(), 5, true);
  expect_line(desk.recorder->TakeLost(), 6, false);
  for (const double end_s : {7, 8}) expect_line(desk.recorder->TakeLost(), end_s, true);
  EXPECT_FALSE(desk.recorder->TakeLost());
}

TEST(Recorder, WhatAProgramPublishesAheadMakesNoLinesOfTheFuture) {
  Desk desk({{Kind::kDc, Cosine(0, 5), 100}, {.kind = Kind::kDc, .wave = Cosine(0, 5), .rate_hz = 100}}, 1);
  desk.inputs[1].clock_loss_s = -4;
  EXPECT_EQ(desk.RunTo(10).size(), 7);
  EXPECT_FALSE(desk.recorder->TakeRest());
}

TEST(Recorder, AChannelThatBeginsLateGetsNoPointsForTheTimeBefore) {
  Desk desk({{.kind = Kind::kDc, .wave = Cosine(0, 5), .rate_hz = 100, .stalls_at_s = 0}}, 1);
  EXPECT_EQ(desk.RunTo(5).size(), 0);
  desk.inputs[0].stalls_at_s = HUGE_VAL;
  EXPECT_EQ(desk.RunTo(7), std::vector(4, std::vector{5.0f}));

  // Modules that start by GPS wait for a moment that is yet to come.
  Desk waiting({{.kind = Kind::kDc, .wave = Cosine(0, 5), .rate_hz = 100}}, 1, 50, -3);
  EXPECT_EQ(waiting.RunTo(2), std::vector(2, std::vector{5.0f}));
}

TEST(ChannelClocks, ASlowClocksLossIsKnown) {
  constexpr double kLoss = 5e-4;
  ChannelClocks clocks;
  for (double now_s = 0; now_s <= 90'000; now_s += 0.5) clocks.Follow(1, now_s * (1 - kLoss), now_s);
  EXPECT_NEAR(clocks.LossOf(1), 90'000 * kLoss, 0.01);
}

TEST(ChannelClocks, OnlyALeapOrASteadyLagTellsOfAnotherClock) {
  const auto stands_from = [](double now_s, double stop_s) { return std::min(stop_s - now_s, 0.0); };
  /// By how much the channel's newest sample is ahead of the server's time.
  const struct {
    const char* name;
    std::function<double(double now_s)> lead;
    double ahead_s;
  } cases[] = {
      {"gains 8 s a day", [](double now_s) { return now_s * 1e-4; }, 0},
      {"loses 40 s a day", [](double now_s) { return now_s * -5e-4; }, 0},
      {"reckons for long", [](double) { return -20; }, 0},
      {"stands still", [&](double now_s) { return stands_from(now_s, 1000); }, 0},
      {"was held up", [&](double now_s) { return std::max(stands_from(now_s, 1000), 6 * stands_from(1200, now_s)); },
       0},
      {"another computer's", [](double) { return 300.25; }, 300},
      {"which stands still", [&](double now_s) { return 300.25 + stands_from(now_s, 1000); }, 300},
      {"which comes late at first", [](double now_s) { return 300.25 + std::min(now_s - 50, 0.0); }, 300},
      {"which is behind", [](double) { return -300.25; }, -300},
      {"held until the server's has come", [](double now_s) { return std::clamp(1000 - now_s, 0.0, 8.0); }, 0},
      {"put right later", [](double now_s) { return now_s < 1000 ? 4 : 300.25; }, 300},
      {"yet to follow a time that was set back", [](double now_s) { return now_s < 10 ? 50'000 - now_s : 0; }, 0},
  };
  for (const auto& [name, lead, ahead_s] : cases) {
    ChannelClocks clocks;
    for (double now_s = 0; now_s < 90'000; now_s += 0.5) clocks.Follow(1, now_s + lead(now_s), now_s);
    EXPECT_NEAR(clocks.AheadOf(1), ahead_s, 5 * (ahead_s != 0)) << name;
  }
}

}  // namespace
}  // namespace qelora::stripchart
