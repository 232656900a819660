#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "analysis/octavespec/plans.h"

namespace qelora::octavespec {
namespace {

using analysis::BandFraction;
using testing::FloatNear;
using testing::Pointwise;

constexpr int kHundredHertz = 30;

/// The engine on a channel of 25 kHz, whose range reaches down to -60 dB.
struct Analyser {
  explicit Analyser(const Settings& settings, const QString& unit = "мВ", float reference = 0.001f,
                    const analysis::Correction& correction = {})
      : channel{.unit = unit,
                .rate_hz = 25'000,
                .max_level = 10'000,
                .min_level = reference / 100,
                .reference = reference},
        spectrum(PlanSpectrum(settings, channel), settings.averaging_s,
                 analysis::BandBank::Build(settings.fraction, channel.rate_hz, analysis::BandUse::kSpectrum).value()),
        levels(PlanLevels(settings, channel, spectrum, correction)) {
    levels.RestartHolding(settings.Holding());
  }

  /// Feeds steps of 100 Hz, and returns their results.
  std::vector<Result> Run(int steps, double rms = 1) {
    analysis::DecadeBlocks blocks = spectrum.bank().NewBlocks();
    if (std::isnan(rms)) std::ranges::fill(blocks[0], NAN);
    for (int i = 0; float& sample : blocks[1]) {
      sample = rms * std::numbers::sqrt2 * std::sin(2 * std::numbers::pi * 100 / 2500 * i++);
    }
    std::vector<Result> results;
    for (int step = 0; step < steps; ++step) {
      levels.CountStep(0.1);
      if (!spectrum.Add(blocks)) continue;
      levels.Collect(spectrum.Powers());
      results.push_back(levels.Make(spectrum.Powers()));
    }
    return results;
  }

  frame::ChannelInfo channel;
  Spectrum spectrum;
  Levels levels;
};

TEST(Weighting, FollowsTheStandardsFormulaAlsoBetweenTheRows) {
  const auto a_weighting_db = [](double hz) {
    const auto pole = [&](double corner_hz) { return hz * hz + corner_hz * corner_hz; };
    return 2 + 20 * std::log10(std::pow(12'194 * hz * hz, 2) /
                               (pole(20.6) * std::sqrt(pole(107.7) * pole(737.9)) * pole(12'194)));
  };
  const std::vector bands_hz = BandFrequencies(BandFraction::kTwentyFourth, 100'000, analysis::BandUse::kSpectrum);
  const std::vector weights_db = WeightingDecibels(Weighting::kA, bands_hz);
  for (std::size_t i = 0; i < bands_hz.size(); ++i) {
    // The rows are those of the exact centres, which are up to 1 % off the nominal ones.
    const bool inside = bands_hz[i] >= 10 && bands_hz[i] <= 20'000;
    EXPECT_NEAR(weights_db[i], inside ? a_weighting_db(bands_hz[i]) : -90, 0.3) << bands_hz[i];
  }
  const double edges_hz[] = {9.99, 10, 31.5, 20'000};
  EXPECT_THAT(WeightingDecibels(Weighting::kD, edges_hz), Pointwise(FloatNear(1e-4), {-90.0, -26.6, -16.7, -2.7}));
}

TEST(Levels, AveragesCompleteAndDecayInTheAveragingTime) {
  Analyser linear({.header = {}, .averaging_s = 4});
  EXPECT_TRUE(linear.Run(30).empty());
  EXPECT_NEAR(linear.Run(10, 0).at(0).levels[kHundredHertz], 60 + 10 * std::log10(0.75), 0.01);

  Analyser exponential({.header = {}, .averaging = analysis::Averaging::kExponential});
  EXPECT_NEAR(exponential.Run(50).at(49).levels[kHundredHertz], 60, 0.01);
  exponential.spectrum.averager().RestartPeriod();
  EXPECT_NEAR(exponential.Run(10, 0).at(9).levels[kHundredHertz], 50, 0.01);
  exponential.spectrum.averager().SetTime(2);
  EXPECT_NEAR(exponential.Run(10, 0).at(9).levels[kHundredHertz], 45, 0.01);
}

TEST(Levels, SilenceReadsMinusFortyDecibelsOrTheBottomOfTheRange) {
  Analyser analyser(Settings{});
  EXPECT_THAT(analyser.Run(10, 0).at(0).levels, testing::Each(FloatNear(-40, 1e-3)));

  analyser.channel.min_level = 0.1f;
  analyser.levels = Levels(PlanLevels({}, analyser.channel, analyser.spectrum, {}));
  EXPECT_THAT(analyser.Run(10, 0).at(0).levels, testing::Each(FloatNear(20, 1e-3)));
}

TEST(Levels, IntegrationTurnsAccelerationIntoMillimetres) {
  using enum analysis::Integration;
  const double w = 2 * std::numbers::pi * 100;
  for (const auto& [integration, rms] : {std::pair{kSecondDerivative, w * w},
                                         {kDerivative, w},
                                         {kNone, 1},
                                         {kIntegral, 1000 / w},
                                         {kDoubleIntegral, 1000 / w / w}}) {
    Analyser analyser({.header = {}, .integration = integration, .y_scale = analysis::YScale::kLinear}, "м/с^2", 3e-4f);
    EXPECT_NEAR(analyser.Run(10).at(0).levels[kHundredHertz] / rms, 1, 1e-3) << static_cast<int>(integration);
  }
}

TEST(Levels, WeightingReachesTheCurvesOnlyBesideTheIntegralLevelsInDecibelsAndWideBands) {
  Settings settings{.header = {},
                    .weighting = Weighting::kA,
                    .integral_levels = 1,
                    .maximum_curve = 1,
                    .minimum_curve = 1,
                    .average_curve = 1};
  const Result weighted = Analyser(settings).Run(20).at(1);
  for (const auto& curve : {weighted.levels, weighted.held.maximum, weighted.held.minimum, weighted.held.average}) {
    EXPECT_NEAR(curve.at(kHundredHertz), 40.9, 0.01);
  }

  settings.integral_levels = 0;
  EXPECT_NEAR(Analyser(settings).Run(10).at(0).levels[kHundredHertz], 60, 0.01);

  settings.integral_levels = 1;
  settings.fraction = BandFraction::kTwentyFourth;
  const Result fine = Analyser(settings).Run(10).at(0);
  EXPECT_NEAR(std::ranges::max(fine.levels), 57, 0.3);  // 100 Hz lies midway between two bands.
  EXPECT_NEAR(fine.weighted_db - fine.total_db, -19.1, 0.1);

  settings.fraction = BandFraction::kThird;
  settings.y_scale = analysis::YScale::kLinear;
  EXPECT_NEAR(Analyser(settings).Run(10).at(0).levels[kHundredHertz], 1, 1e-3);
}

TEST(Levels, APeakIsRootTwoTimesTheRmsValueAndTheIntegralLevelsStayRms) {
  Settings settings{.header = {}, .maximum_curve = 1, .minimum_curve = 1, .average_curve = 1};
  const Result rms = Analyser(settings).Run(20).at(1);
  settings.representation = Representation::kPeak;
  const Result peak = Analyser(settings).Run(20).at(1);
  for (const auto& curve : {peak.levels, peak.held.maximum, peak.held.minimum, peak.held.average}) {
    EXPECT_NEAR(curve.at(kHundredHertz), 63.01, 0.01);
  }
  EXPECT_EQ(peak.total_db, rms.total_db);
  EXPECT_EQ(peak.weighted_db, rms.weighted_db);

  settings.y_scale = analysis::YScale::kLinear;
  EXPECT_NEAR(Analyser(settings).Run(10).at(0).levels[kHundredHertz], std::numbers::sqrt2, 1e-3);
}

TEST(Levels, CurvesAreCollectedForOneInterval) {
  Analyser analyser({.header = {}, .maximum_curve = 1, .minimum_curve = 1, .average_curve = 1, .interval_s = 10});
  analyser.Run(50, 1);
  analyser.Run(50, 0.1);
  const analysis::HeldCurves held = analyser.Run(20, 10).back().held;
  EXPECT_EQ(held.elapsed_s, 10);
  EXPECT_NEAR(held.maximum[kHundredHertz], 60, 0.01);
  EXPECT_NEAR(held.minimum[kHundredHertz], 40, 0.01);
  EXPECT_NEAR(held.average[kHundredHertz], 60 + 10 * std::log10(1.01 / 2), 0.01);
}

TEST(Levels, ABandWithoutAValueHasNoLevelAndCountsNowhere) {
  constexpr int kKilohertz = 40;
  Analyser analyser({.header = {}, .maximum_curve = 1, .minimum_curve = 1, .average_curve = 1});
  EXPECT_TRUE(std::isnan(analyser.Run(10, NAN).at(0).levels[kHundredHertz]));
  analyser.Run(20);
  // A gap in a part of an average, and then one in the whole of it.
  analyser.Run(5, NAN);
  const Result in_part = analyser.Run(5).at(0);
  EXPECT_NEAR(in_part.levels[kHundredHertz], 60, 0.01);
  EXPECT_NEAR(in_part.total_db, 60, 0.5);
  const Result without = analyser.Run(10, NAN).at(0);
  EXPECT_TRUE(std::isnan(without.levels[kHundredHertz]) && std::isnan(without.levels[kKilohertz]));
  EXPECT_TRUE(std::isnan(without.total_db) && std::isnan(without.weighted_db) && !without.highest_band);
  for (const auto& curve : {without.held.maximum, without.held.minimum, without.held.average}) {
    EXPECT_NEAR(curve[kHundredHertz], 60, 0.01);
  }
  EXPECT_EQ(analyser.Run(10).at(0).highest_band, kHundredHertz);
}

TEST(Levels, ACurveThatIsSwitchedOnLeavesTheOthersAlone) {
  Analyser analyser({.header = {}, .maximum_curve = 1, .interval_s = 10});
  analyser.Run(50, 1);
  analyser.levels.ReplanHolding({.maximum = true, .average = true, .interval_s = 10});
  analysis::HeldCurves held = analyser.Run(60, 0.1).at(4).held;
  EXPECT_EQ(held.elapsed_s, 10);
  EXPECT_NEAR(held.maximum[kHundredHertz], 60, 0.01);
  EXPECT_NEAR(held.average[kHundredHertz], 40, 0.01);

  analyser.levels.ReplanHolding({.minimum = true, .interval_s = 10});
  held = analyser.Run(10, 10).at(0).held;
  EXPECT_NEAR(held.elapsed_s, 1, 1e-9);
  EXPECT_NEAR(held.minimum.at(kHundredHertz), 80, 0.01);
  EXPECT_TRUE(held.maximum.empty());
}

TEST(Levels, CorrectionIsAppliedOnceAndNotAveragedIn) {
  Analyser analyser({.header = {}, .averaging = analysis::Averaging::kExponential}, "мВ", 0.001f,
                    {.points = {{0, 6}, {20'000, 6}}, .in_decibels = true});
  EXPECT_NEAR(analyser.Run(100).back().levels[kHundredHertz], 66, 0.01);
}

TEST(Levels, NormIsStraightOnTheLogarithmicAxis) {
  const double bands_hz[] = {0.1, 1, 10, 100, 1000, 10'000};
  EXPECT_THAT(NormOfBands({{0, 5}, {1, 10}, {100, 30}, {1005, 90}}, bands_hz),
              Pointwise(FloatNear(1e-4), {5.0, 10.0, 20.0, 30.0, 90.0, 90.0}));
}

}  // namespace
}  // namespace qelora::octavespec
