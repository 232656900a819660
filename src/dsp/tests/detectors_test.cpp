#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "dsp/crossings.h"
#include "dsp/quadrature.h"

namespace qelora::dsp {
namespace {

using std::numbers::pi;

TEST(Crossings, OnlyAPassThroughTheWholeBandIsAnEdge) {
  constexpr Thresholds kBand{-1, 1};
  const struct {
    const char* what;
    std::vector<float> block;
    Thresholds thresholds;
    Edge edge;
    std::optional<std::tuple<int, int, int>> count_first_last;
  } cases[] = {
      {"nothing", {}, kBand, Edge::kRising, {}},
      {"one edge", {-3, 3, -3}, kBand, Edge::kRising, {}},
      {"a high start is no edge", {3, -3, 3, -3, -3, 3}, kBand, Edge::kRising, {{1, 2, 5}}},
      {"a start inside is low", {0, 3, -3, 3}, kBand, Edge::kRising, {{1, 1, 3}}},
      {"noise", {-3, 0.9, -0.9, 3, -0.9, 3, -3, NAN, 3}, kBand, Edge::kRising, {{1, 3, 8}}},
      {"on the upper threshold", {-3, 1, -3, 1, -3}, kBand, Edge::kRising, {}},
      {"falling", {0, -3, 3, -3, 3, -3, 3, -3}, kBand, Edge::kFalling, {{2, 3, 7}}},
      {"on the lower threshold", {3, -1, 3, -1}, kBand, Edge::kFalling, {}},
  };
  for (const auto& [what, block, thresholds, edge, expected] : cases) {
    const std::optional<Cycles> cycles = CountCycles(block, thresholds, edge);
    ASSERT_EQ(cycles.has_value(), expected.has_value()) << what;
    if (!cycles) continue;
    EXPECT_EQ(std::tuple(cycles->count, int(cycles->first), int(cycles->last)), *expected) << what;
  }
}

TEST(Crossings, TwoOfEitherKindMakeAPeriodAndNoiseAtTheStartMakesNone) {
  const struct {
    const char* what;
    std::vector<float> block;
    std::optional<std::tuple<int, int, int>> count_first_last;
  } cases[] = {
      {"nothing", {}, {}},
      {"one of each", {-3, 3, -3}, {}},
      {"two falls", {3, -3, 3, -3}, {{1, 1, 3}}},
      {"a fall from within the band, with noise", {0.9, 1.1, -3, 3, -3, 3}, {{1, 3, 5}}},
      {"a rise from within the band", {0.9, 1.1, 3, -3, 3}, {{1, 1, 4}}},
  };
  for (const auto& [what, block, expected] : cases) {
    const std::optional<Cycles> cycles = CountFewCycles(block, {-1, 1});
    ASSERT_EQ(cycles.has_value(), expected.has_value()) << what;
    if (!cycles) continue;
    EXPECT_EQ(std::tuple(cycles->count, int(cycles->first), int(cycles->last)), *expected) << what;
  }
}

TEST(Crossings, TheBandIsAThirdOfTheSwing) {
  EXPECT_EQ(Thresholds::ForSwing({2, 8}).lower, 4);
  EXPECT_EQ(Thresholds::ForSwing({2, 8}).upper, 6);
  EXPECT_EQ(Thresholds::ForSwing({2, 8}, 3).upper, 4);
  EXPECT_FALSE(CountCycles(std::vector(100, 5.0f)));
}

TEST(NoiseGate, StandsAFifthOfTheWayUpTheRange) {
  EXPECT_FALSE(PassesNoiseGate({1, 1.0125}, 10, 0.001));
  EXPECT_TRUE(PassesNoiseGate({1, 1.0127}, 10, 0.001));
  EXPECT_NEAR(NoiseGate(10, 0.001), 0.00631, 1e-5);
  EXPECT_NEAR(OffsetGate(10, 0.001), 0.01, 1e-9);
  for (const float unknown_step : {0.0f, 1.0f}) {
    EXPECT_TRUE(PassesNoiseGate({-1, 1}, 10, unknown_step));
    EXPECT_EQ(NoiseGate(10, unknown_step), 0);
    EXPECT_EQ(OffsetGate(10, unknown_step), 0);
  }
}

TEST(Quadrature, FindsAmplitudeAndPhaseBesideAConstantAndAHarmonic) {
  QuadratureDetector detector;
  for (const auto& [period, length] : {std::pair{50, 500}, {70, 490'000}, {40, 400}}) {
    std::vector<float> signal(length);
    for (int k = 0; k < length; ++k) {
      signal[k] = 5 + 2 * std::sin(2 * pi * k / period + 0.4) + std::sin(6 * pi * k / period);
    }
    detector.Tune(1.0 / period, length);
    const Component component = detector.Detect(signal);
    EXPECT_NEAR(component.Amplitude(), 2, 1e-6);
    EXPECT_NEAR(component.Rms(), std::sqrt(2), 1e-6);
    EXPECT_NEAR(component.Phase(PhaseConvention::kLeadOfSine), 0.4, 1e-6);
    EXPECT_NEAR(component.Phase(PhaseConvention::kLagOfCosine), pi / 2 - 0.4, 1e-6);
  }
  EXPECT_EQ(detector.Detect({}).Rms(), 0);
}

TEST(Quadrature, AWindowTakesThePlaceOfWholePeriods) {
  for (const double period : {97.3, 2500.0, 3333.3}) {
    std::vector<float> signal(2500);
    for (int k = 0; k < std::ssize(signal); ++k) signal[k] = 1000 + 2 * std::cos(2 * pi * k / period - 0.4);
    QuadratureDetector detector;
    detector.Tune(1 / period, signal.size(), WindowKind::kHamming);
    EXPECT_NEAR(detector.Detect(signal).Amplitude(), 2, 1e-3) << period;
    EXPECT_NEAR(detector.Detect(signal).Phase(PhaseConvention::kLagOfCosine), 0.4, 1e-3) << period;
  }
}

TEST(Quadrature, ALagIsTheShortWayRound) {
  const auto at = [](double phase) { return Component{std::sin(phase), std::cos(phase)}; };
  EXPECT_NEAR(at(3).LagBehind(at(-3)), 2 * pi - 6, 1e-12);
  EXPECT_NEAR(at(-3).LagBehind(at(3)), 6 - 2 * pi, 1e-12);
}

}  // namespace
}  // namespace qelora::dsp
