#include "analysis/narrowspec/worker.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "analysis/narrowspec/readouts.h"
#include "dsp/statistics.h"
#include "support/home.h"
#include "support/process.h"
#include "support/signals.h"

namespace qelora::narrowspec {
namespace {

using analysis::Averaging;
using analysis::Integration;
using analysis::Transform;
using analysis::YScale;

constexpr double kRateHz = 25'000;

Worker MakeWorker(const Settings& settings, const QString& unit = "мВ", const analysis::Correction& correction = {}) {
  const frame::ChannelInfo channel{.unit = unit, .rate_hz = kRateHz, .min_level = 0.3f, .reference = 0.001f};
  const frame::BlockShape blocks{.rate_hz = kRateHz, .step_s = PlanReading(settings, channel).step_s};
  return {PlanMeasurement(settings, channel, blocks, correction), PlanHolding(settings)};
}

/// A block with an RMS of 1, on a constant that must not show.
std::vector<float> Tone(double hz, int length = 2000) {
  return test::SineBlock(length, hz / kRateHz, std::numbers::sqrt2, 0, 5);
}

/// The last snapshot that so many repetitions of a block give.
Snapshot Settle(Worker& worker, std::span<const float> block, int blocks = 100) {
  Snapshot last;
  for (int i = 0; i < blocks; ++i) last = worker.Process(block).snapshot.value_or(last);
  return last;
}

TEST(Worker, AToneReadsItsLevelInEachRepresentation) {
  using enum Representation;
  const struct {
    Representation representation;
    YScale y_scale;
    double level;
    const char* unit;
  } cases[] = {{kRms, YScale::kDecibel, 60.00, "дБ(0.001мВ)"},
               {kPeak, YScale::kDecibel, 63.01, "дБ(0.001мВ)"},
               {kAmplitudeDensity, YScale::kDecibel, 47.27, "дБ(0.001мВ)"},
               {kRms, YScale::kLinear, 1, "мВ"},
               {kAmplitudeDensity, YScale::kLinear, 1 / std::sqrt(18.75), "мВ/Гц^1/2"},
               {kPowerDensity, YScale::kLinear, 1 / 18.75, "мВ^2/Гц"}};
  for (const auto& [representation, y_scale, level, unit] : cases) {
    Worker worker = MakeWorker({.y_scale = y_scale, .representation = representation, .average_curve = 1});
    const Snapshot snapshot = Settle(worker, Tone(1000));
    const double tolerance = y_scale == YScale::kDecibel ? 0.005 : level / 1000;
    EXPECT_NEAR(snapshot.levels.at(80), level, tolerance) << unit;
    EXPECT_NEAR(snapshot.held.average.at(80), level, tolerance) << unit;
    EXPECT_EQ(dsp::Maximum(snapshot.levels).index, 80);
    EXPECT_EQ(LevelUnit(worker.measurement()), unit);
  }
}

TEST(Worker, EachWindowGivesScipysPeriodogram) {
  const struct {
    int code;
    const char* scipy_name;
    int length;
  } cases[] = {
      {0, "boxcar", 1024}, {1, "hann", 2000}, {2, "hamming", 1001}, {4, "bartlett", 500}, {5, "blackman", 256}};
  const std::vector<float> noise = test::GaussianNoise(2000);
  QStringList arguments{
      test::WriteFile(test::ScratchPath("noise"), {reinterpret_cast<const char*>(noise.data()), 8000})};
  std::vector<float> levels;
  for (const auto& [code, scipy_name, length] : cases) {
    arguments << scipy_name << QString::number(length);
    Worker worker = MakeWorker({.y_scale = YScale::kLinear,
                                .representation = Representation::kPowerDensity,
                                .window = dsp::WindowKind{code},
                                .length = length});
    const Snapshot snapshot = Settle(worker, std::span(noise).first(length));
    levels.insert(levels.end(), snapshot.levels.begin() + 1, snapshot.levels.end());
  }

  const std::vector<double> expected = test::PythonNumbers(R"(
import sys, numpy as np, scipy.signal as signal
noise = np.fromfile(sys.argv[1], '<f4').astype(float)
for name, length in zip(sys.argv[2::2], map(int, sys.argv[3::2])):
    print(*signal.periodogram(noise[:length], 25000, signal.get_window(name, length, False))[1][1:length // 2])
)",
                                                           arguments);
  ASSERT_EQ(levels.size(), expected.size());
  for (std::size_t i = 0; i < levels.size(); ++i) ASSERT_NEAR(levels[i], expected[i], 1e-4 * expected[i] + 1e-9) << i;
}

TEST(Worker, IntegratesAndDifferentiatesAnAcceleration) {
  constexpr double kOmega = 2 * std::numbers::pi * 100;
  const struct {
    Integration integration;
    double level;
    const char* unit;
  } cases[] = {{Integration::kIntegral, 15.61, "мм/с"},
               {Integration::kDoubleIntegral, 0.02484, "мм"},
               {Integration::kDerivative, kOmega, "g/с"},
               {Integration::kSecondDerivative, kOmega * kOmega, "g/с^2"}};
  for (const auto& [integration, level, unit] : cases) {
    Worker worker = MakeWorker({.integration = integration, .y_scale = YScale::kLinear}, "g");
    EXPECT_NEAR(Settle(worker, Tone(100)).levels.at(8) / level, 1, 3e-4) << unit;
    EXPECT_EQ(LevelUnit(worker.measurement()), unit);
  }
}

TEST(Worker, ACorrectionActsOnceInBothAveragings) {
  for (const Averaging averaging : {Averaging::kLinear, Averaging::kExponential}) {
    Worker worker = MakeWorker({.averaging = averaging}, "мВ", {.points = {{0, 6}}, .in_decibels = true});
    for (int round = 0; round < 2; ++round) EXPECT_NEAR(Settle(worker, Tone(1000), 500).levels.at(80), 66, 0.005);
  }
}

TEST(Worker, ABadBlockLeavesNoTrace) {
  Worker worker = MakeWorker({.averaging = Averaging::kExponential, .averaging_s = 0.1f});
  std::vector<float> block = Tone(1000);
  Settle(worker, block);
  for (const float bad : {NAN, INFINITY, 1e25f}) {
    block[700] = bad;
    EXPECT_FALSE(worker.Process(block, {.rows = true}).row);
  }
  EXPECT_NEAR(Settle(worker, Tone(1000), 10).levels.at(80), 60, 0.005);
}

TEST(Worker, ARestartNeitherMixesLinearAveragesNorDipsAnExponentialOne) {
  Worker linear = MakeWorker({});
  Settle(linear, Tone(5000), 50);
  linear.RestartAverage();
  EXPECT_NEAR(Settle(linear, Tone(1000)).levels.at(80), 60, 0.005);

  Worker exponential = MakeWorker({.averaging = Averaging::kExponential});
  Settle(exponential, Tone(1000), 500);
  exponential.RestartAverage();
  EXPECT_NEAR(Settle(exponential, Tone(1000), 10).levels.at(80), 60, 0.005);
}

TEST(Worker, AnExponentialAverageOutlastsAnotherScaleAndTimeButNotAnotherWindow) {
  Worker earlier = MakeWorker({.averaging = Averaging::kExponential, .averaging_s = 0.1f});
  Settle(earlier, Tone(1000));
  const auto first_level = [&](const Settings& settings) {
    Worker worker = MakeWorker(settings);
    worker.Continue(earlier);
    return Settle(worker, Tone(1000), 10).levels.at(80);
  };
  Settings settings{.averaging = Averaging::kExponential, .y_scale = YScale::kLinear, .averaging_s = 100};
  EXPECT_NEAR(first_level(settings), 1, 1e-3);
  settings.window = dsp::WindowKind::kHamming;
  EXPECT_LT(first_level(settings), 0.1);
}

TEST(Worker, GivesEveryRowButOnlyTenSnapshotsASecond) {
  Worker worker = MakeWorker({.averaging = Averaging::kExponential});
  const std::vector<float> block = Tone(1000);
  int rows = 0, snapshots = 0;
  for (int i = 0; i < 100; ++i) {
    const Results results = worker.Process(block, {.rows = true});
    rows += results.row.has_value();
    snapshots += results.snapshot.has_value();
  }
  EXPECT_EQ(rows, 100);
  EXPECT_EQ(snapshots, 10);
  EXPECT_EQ(StepSeconds(65'536, kRateHz), 0.1);
  EXPECT_EQ(StepSeconds(2000, 250), 1);
  EXPECT_EQ(StepSeconds(65'536, 1e6), 1);
}

TEST(Worker, TheMedianFilterRemovesATone) {
  Worker worker = MakeWorker({.median_filter = 1});
  EXPECT_LT(Settle(worker, Tone(1000)).levels.at(80), 0);
}

TEST(Worker, TheCepstrumShowsAnEchoAtItsDelayWithBothTransforms) {
  constexpr int kDelay = 100, kStep = 250;
  const std::vector<float> noise = test::GaussianNoise(30'000);
  std::vector<float> signal(noise.begin() + kDelay, noise.end());
  for (std::size_t i = 0; i < signal.size(); ++i) signal[i] += noise[i] / 2;

  for (const auto& [transform, length] : {std::pair{Transform::kDiscrete, 2000}, {Transform::kFast, 2048}}) {
    Worker worker = MakeWorker({.transform = transform, .length = length});
    Results results;
    for (int i = 0; i < 100; ++i) {
      results = worker.Process(std::span(signal).subspan(i * kStep, length), {.cepstrum = true});
    }
    const std::vector<float>& cepstrum = results.snapshot.value().cepstrum;
    ASSERT_EQ(cepstrum.size(), length / 4);
    const std::size_t point = 1 + dsp::Maximum(std::span(cepstrum).subspan(1)).index;  // Point 0 is the mean level.
    EXPECT_DOUBLE_EQ(2 * point / kRateHz, 0.004);
  }
}

TEST(Readouts, HaveTheDecimalsThatTheValuesNeed) {
  EXPECT_EQ(FrequencyFormat(250), "Частота %8.0f Гц");
  EXPECT_EQ(FrequencyFormat(12.5), "Частота %8.1f Гц");
  EXPECT_EQ(FrequencyFormat(1), "Частота %8.2f Гц");
  EXPECT_EQ(FrequencyFormat(0.0001), "Частота %8.6f Гц");
  const Measurement linear = MakeWorker({.y_scale = YScale::kLinear}).measurement();
  EXPECT_EQ(LevelFormat(linear, 10), "(СКЗ) %6.6fмВ");
  EXPECT_EQ(LevelFormat(linear, 0.1f), "(СКЗ) %4.3gмВ");
  const PeakTexts peak = DescribePeak(linear, std::vector{0.0f, 2.5f, 1.0f});
  EXPECT_EQ(peak.frequency, "12.5 Гц");
  EXPECT_EQ(peak.level, "2.50000 мВ");
}

}  // namespace
}  // namespace qelora::narrowspec
