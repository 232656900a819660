#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <numbers>

#include "analysis/syncaverage/accumulator.h"
#include "analysis/syncaverage/remote.h"
#include "analysis/syncaverage/result_files.h"
#include "support/signals.h"

namespace qelora::syncaverage {
namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;
using Wave = std::function<double(double time_s)>;

Wave Tone(double hz) {
  return [hz](double time_s) { return std::sin(2 * std::numbers::pi * hz * time_s); };
}

Wave Marks(double hz) {
  return [hz](double time_s) { return std::fmod(hz * time_s, 1) < 0.2 ? 5 : 4; };
}

/// The averages of so many seconds, read every 0.1 s in blocks of two seconds.
std::vector<Average> Accumulate(const AccumulationPlan& plan, const Wave& signal, const Wave& reference, double rate_hz,
                                double seconds) {
  const auto length = static_cast<std::size_t>(2 * rate_hz);
  std::vector<float> samples, references;
  for (int i = 0; i < (seconds + 2) * rate_hz + 1; ++i) {
    samples.push_back(static_cast<float>(signal(i / rate_hz)));
    references.push_back(static_cast<float>(reference(i / rate_hz)));
  }
  SyncAccumulator accumulator(plan);
  std::vector<Average> averages;
  for (int step = 0; step <= 10 * seconds; ++step) {
    const auto first = static_cast<std::size_t>(step * rate_hz / 10);
    const ShaftBlock block{std::span(samples).subspan(first, length),
                           std::span(references).subspan(first, length),
                           static_cast<std::int64_t>(first + length),
                           rate_hz,
                           0.1,
                           10,
                           0.0003f};
    if (std::optional<Average> average = accumulator.Process(block)) averages.push_back(*average);
  }
  return averages;
}

double PhaseDegrees(const Average& average) {
  std::complex<double> sum;
  for (int i = 0; i < kPeriodPoints; ++i)
    sum += std::polar(1.0, -2 * std::numbers::pi * i / kPeriodPoints) * double{average.period[i]};
  return std::arg(sum) * 180 / std::numbers::pi;
}

TEST(SyncAccumulator, TheOutputShaftKeepsItsPhaseBehindAnyRatio) {
  const struct {
    GearRatio ratio;
    double reference_hz;
  } cases[] = {{{1, 1}, 23.7}, {{2, 3}, 25}, {{0.37, 1}, 25}, {{7 * 11, 3 * 5}, 3.3}, {{1, 24}, 31.9}};
  for (const auto& [ratio, reference_hz] : cases) {
    SCOPED_TRACE(ratio.Value());
    const double shaft_hz = reference_hz * ratio.Value();
    const auto averages = Accumulate({.ratio = ratio}, Tone(shaft_hz), Marks(reference_hz), 25'000, 15);
    ASSERT_GE(averages.size(), 11u);
    for (const Average& average : averages) {
      EXPECT_NEAR(average.speed_rpm, 60 * shaft_hz, 60 * shaft_hz * 1e-4);
      EXPECT_NEAR(average.orders[0], std::sqrt(0.5), 0.002);
      EXPECT_NEAR(std::remainder(PhaseDegrees(average) - PhaseDegrees(averages.front()), 360), 0, 0.5);
    }
  }
}

TEST(SyncAccumulator, AReferenceThatBeginsLateIsFollowedAtOnceAndFromATrigger) {
  const Wave late = [](double time_s) { return time_s < 2.5 ? NAN : Marks(5)(time_s) + 0.01 * Tone(50)(time_s); };
  const auto averages = Accumulate({}, Tone(5), late, 1000, 2.5);
  ASSERT_FALSE(averages.empty());
  EXPECT_NEAR(averages.front().speed_rpm, 300, 1e-6);
}

TEST(SyncAccumulator, TheNoiseOfAStandingShaftIsNoTurning) {
  const std::vector<float> noise = test::GaussianNoise(20'000);
  const Wave tone = Tone(137);
  const Wave gaussian = [&](double time_s) { return noise[std::lround(1000 * time_s)]; };
  for (const auto& [rms, wave] : {std::pair(0.001, tone), {0.002, gaussian}, {0.02, gaussian}}) {
    const Wave reference = [&](double time_s) {
      return time_s < 6 || time_s > 12 ? Marks(5)(time_s) : 4 + rms * wave(time_s);
    };
    const auto averages = Accumulate({}, Tone(5), reference, 1000, 16);
    for (const Average& average : averages) {
      EXPECT_LT(average.speed_rpm, 301) << rms;
      EXPECT_NEAR(average.orders[0], std::sqrt(0.5), 0.01);
      EXPECT_TRUE(average.end_s < 6 || average.end_s > 11.9) << average.end_s;
    }
    EXPECT_GT(averages.at(8).end_s, 16);
  }
}

TEST(SyncAccumulator, FollowsAWeakSensorWhileTheShaftRunsUp) {
  const Wave reference = [](double time_s) { return 0.01 * std::sin(2 * std::numbers::pi * 2 * time_s * time_s); };
  const auto averages = Accumulate({}, Tone(5), reference, 1000, 8);
  ASSERT_GE(averages.size(), 6u);
  // The frequency is four times the time.
  for (const Average& average : averages) {
    EXPECT_NEAR(average.speed_rpm, 60 * 4 * (average.end_s - average.span_s / 2), 15);
  }
}

TEST(SyncAccumulator, AGapCostsOneIntervalAndFalsifiesNone) {
  const std::pair<double, double> cases[] = {{25, 1.4}, {0.9, 3.4}};  // The slow shaft's mark lasts for 0.2 s.
  for (const auto& [shaft_hz, longest_s] : cases) {
    const auto paused = [](const Wave& wave) {
      return [=](double time_s) { return time_s > 5 && time_s < 5.2 ? NAN : wave(time_s); };
    };
    const Wave reference = [&](double time_s) { return Marks(shaft_hz)(time_s) + 0.01 * Tone(50)(time_s); };
    const auto averages = Accumulate({}, paused(Tone(shaft_hz)), paused(reference), 1000, 12);
    double end_s = averages.at(0).end_s;
    for (const Average& average : averages) {
      EXPECT_NEAR(average.speed_rpm, 60 * shaft_hz, 0.1 * shaft_hz);
      EXPECT_NEAR(average.orders[0], std::sqrt(0.5), 0.01);
      EXPECT_TRUE(average.end_s - average.span_s > 5.19 || average.end_s < 5);
      EXPECT_LT(average.end_s - end_s, longest_s);
      end_s = average.end_s;
    }
    EXPECT_GT(end_s, 12);
  }
}

TEST(SyncAccumulator, TriggersDoNotSlipWhereAStepIsNoWholeNumberOfSamples) {
  for (const double rate_hz : {25.0, 2.5}) {
    const auto averages = Accumulate({.averaging_s = 10}, Tone(1), Marks(rate_hz / 5 * 0.999999), rate_hz, 45);
    ASSERT_GE(averages.size(), 3u);
    for (const Average& average : averages) EXPECT_NEAR(average.speed_rpm, 60 * rate_hz / 5, 1e-6) << rate_hz;
  }
}

TEST(SyncAccumulator, ASlowShaftGivesAResultForEachRevolution) {
  const auto averages = Accumulate({.ratio = {1, 40}}, Tone(25.0 / 40), Marks(25), 1000, 12);
  EXPECT_GE(averages.size(), 6u);
  for (const Average& average : averages) {
    ASSERT_EQ(average.period.size(), kPeriodPoints);
    EXPECT_NEAR(average.orders[0], std::sqrt(0.5), 0.01);
  }
}

TEST(SyncAccumulator, WithoutAWholeRevolutionThereIsOnlyTheSpeed) {
  const struct {
    GearRatio ratio;
    double reference_hz;
  } cases[] = {{{1, 1}, 0.4}, {{1, 75}, 25}, {{1000, 1}, 25}};  // Longer than the block, or shorter than two samples.
  for (const auto& [ratio, reference_hz] : cases) {
    const auto averages = Accumulate({.ratio = ratio}, Tone(3), Marks(reference_hz), 1000, 8);
    ASSERT_GE(averages.size(), 2u);
    for (const Average& average : averages) {
      EXPECT_THAT(average.period, testing::IsEmpty());
      EXPECT_NEAR(average.speed_rpm / (60 * reference_hz * ratio.Value()), 1, 0.002);
    }
  }
  EXPECT_TRUE(Accumulate(
                  {}, Tone(3), [](double) { return 1; }, 1000, 3)
                  .empty());
}

TEST(SyncAccumulator, DerivativesAndIntegralsArePerSecondAtAnySpeed) {
  using enum analysis::Integration;
  for (const double shaft_hz : {1.5, 25.0}) {  // More and fewer samples than a period has points.
    for (const auto integration : {kSecondDerivative, kDerivative, kIntegral, kDoubleIntegral}) {
      // Twice differentiated, the last digits of a slow shaft's floats are larger than its signal.
      if (shaft_hz < 2 && integration == kSecondDerivative) continue;
      const double peak = std::pow(2 * std::numbers::pi * shaft_hz, analysis::Derivatives(integration));
      const auto averages = Accumulate({.integration = integration}, Tone(shaft_hz), Marks(shaft_hz), 25'000, 3);
      ASSERT_FALSE(averages.empty());
      for (const Average& average : averages) {
        EXPECT_NEAR(average.orders[0] / peak, std::sqrt(0.5), 0.001) << shaft_hz;
        EXPECT_NEAR(std::ranges::max(average.period) / peak, 1, 0.01) << shaft_hz;
        EXPECT_NEAR(std::ranges::min(average.period) / peak, -1, 0.01) << shaft_hz;
      }
    }
  }
}

TEST(SyncAccumulator, NoiseHardlyTouchesADerivative) {
  const std::vector<float> noise = test::GaussianNoise(200'000);
  for (const double shaft_hz : {2.3, 23.0}) {
    const Wave signal = [&](double time_s) {
      return Tone(shaft_hz)(time_s) + 0.05 * noise[std::lround(25'000 * time_s)];
    };
    const auto averages =
        Accumulate({.integration = analysis::Integration::kDerivative}, signal, Marks(shaft_hz), 25'000, 5);
    ASSERT_FALSE(averages.empty());
    for (const Average& average : averages) {
      EXPECT_NEAR(average.orders[0] / (2 * std::numbers::pi * shaft_hz), std::sqrt(0.5), 0.02) << shaft_hz;
    }
  }
}

TEST(Period, CountsEachSampleAlike) {
  std::vector<float> points(8);
  ResampleBlock(std::vector<float>{1, 2, 3}, points);
  EXPECT_THAT(points, ElementsAre(1, 1, FloatNear(4 / 3.0, 1e-6), 2, 2, FloatNear(8 / 3.0, 1e-6), 3, 3));
  points.resize(4);
  ResampleBlock(std::vector<float>{1, 5, -2, -3, 4, 0}, points);
  EXPECT_THAT(points, Pointwise(FloatNear(1e-6), {7 / 3.0, 1 / 3.0, -2 / 3.0, 4 / 3.0}));
}

TEST(Period, OfFewSamplesHasNoHarmonicsOfItsOwn) {
  std::vector<float> revolution(25);
  for (std::size_t i = 0; i < revolution.size(); ++i) {
    revolution[i] = std::sin(2 * std::numbers::pi_v<float> * static_cast<float>(i) / 25);
  }
  std::vector<float> period(kPeriodPoints);
  ResampleBlock(revolution, period);
  dsp::RealFft transform(kPeriodPoints);
  const std::vector<float> levels = HarmonicLevels(period, 12, transform);
  EXPECT_NEAR(levels.front(), std::numbers::sqrt2 / 2, 0.003);
  for (int order = 2; order <= 12; ++order) EXPECT_LT(levels[order - 1], 0.001) << order;
}

TEST(SyncFiles, NameTheUnitOfAnIntegral) {
  Description measured{.signal = {.name = "Вал", .unit = "g"}};
  measured.settings.integration = analysis::Integration::kIntegral;
  measured.settings.decibels = false;
  measured.settings.section_points = 1;
  const std::vector<float> values{1};
  for (const QString& text : {PeriodTable(measured, values), OrdersTable(measured, values),
                              SectionTable(measured, {{{1, values}}}), SpectrogramComments(measured).join('\n')}) {
    EXPECT_TRUE(text.contains("\tg*c")) << text.toStdString();
  }
}

TEST(SyncSettings, AHostHasNarrowerRangesThanTheValidator) {
  const struct {
    int code;
    double value;
    std::int32_t Settings::*field;
    int expected;
  } cases[] = {{9, 2, &Settings::orders, 3},       {9, 201, &Settings::orders, 200},
               {12, 3, &Settings::wheel_teeth, 4}, {12, 5000, &Settings::wheel_teeth, 1000},
               {13, 7, &Settings::decade, 4},      {6, -3, &Settings::spectrum, 1}};
  for (const auto& [code, value, field, expected] : cases) {
    Settings settings;
    ASSERT_TRUE(ChangeSettings({code, value, {}, {}}, settings));
    Validate(settings);
    EXPECT_EQ(settings.*field, expected) << code;
  }
}

}  // namespace
}  // namespace qelora::syncaverage
