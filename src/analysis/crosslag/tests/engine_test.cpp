#include <gmock/gmock.h>

#include "analysis/crosslag/correlator.h"
#include "analysis/crosslag/held_curves.h"
#include "analysis/crosslag/result_files.h"
#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "support/signals.h"

namespace qelora::crosslag {
namespace {

using testing::ElementsAre;

TEST(Correlator, EqualsTheWeightedSumOfProducts) {
  constexpr int kLength = 256;
  const std::vector<float> noise = test::GaussianNoise(2 * kLength);
  std::vector<float> first(noise.begin() + 20, noise.begin() + 20 + kLength),
      second(noise.begin(), noise.begin() + kLength);
  for (float& sample : first) sample += 50;
  const dsp::Window hann(dsp::WindowKind::kHann, kLength / 2);
  const double first_mean = dsp::Mean(first);
  const double second_mean = dsp::Mean(std::span(second).subspan(kLength / 4, kLength / 2));

  for (const bool inverts : {false, true}) {
    Correlator correlator({.length = kLength, .inverts = inverts});
    for (int block = 0; block < 3; ++block) correlator.Add(first, second);
    const Correlation average = correlator.TakeAverage();
    EXPECT_EQ(dsp::Maximum(average.envelope).index, kLength / 4 + 20u);
    for (int point = 0; point < kLength / 2; ++point) {
      double sum = 0;
      for (int i = 0; i < kLength / 2; ++i) {
        sum +=
            hann.Weights()[i] * (second[kLength / 4 + i] - second_mean) * (first[kLength / 2 + i - point] - first_mean);
      }
      // The bin at half the rate is left out.
      EXPECT_NEAR(average.level[point], (inverts ? -sum : sum) / dsp::Sum(hann.Weights()), 0.03) << point;
    }
  }
}

TEST(Correlator, TheBandKeepsOnlyTheTonesInsideIt) {
  std::vector<float> tones = test::SineBlock(4096, 0.1, 1);
  dsp::Add(tones, test::SineBlock(4096, 0.3, 2));
  const struct {
    double lower_hz, upper_hz, power;
  } cases[] = {{0, 0, 2.5}, {200, 0, 2}, {0, 200, 0.5}, {200, 250, 0}, {500, 700, 2.5}};
  for (const auto& [lower_hz, upper_hz, power] : cases) {
    Correlator correlator({.length = 4096, .rate_hz = 1000, .lower_edge_hz = lower_hz, .upper_edge_hz = upper_hz});
    correlator.Add(tones, tones);
    EXPECT_NEAR(correlator.TakeAverage().level[1024], power, 0.005) << lower_hz << " to " << upper_hz;
  }
}

TEST(HeldCurves, FreezeWhenTheIntervalIsOver) {
  HeldCurves held(0.2);
  EXPECT_TRUE(held.Add(std::array{-3e7f, 1.0f}, 0.1));
  EXPECT_TRUE(held.Add(std::array{-2e7f, -5.0f}, 0.1));
  EXPECT_FALSE(held.Add(std::array{9.0f, 9.0f}, 0.1));
  EXPECT_THAT(std::vector(held.Maximum().begin(), held.Maximum().end()), ElementsAre(-2e7f, 1));
  EXPECT_THAT(held.Mean(), ElementsAre(-2.5e7f, -2));
}

TEST(ResultFiles, ACurveWithoutAnAverageHoldsNoMeasuredZeros) {
  Description measured;
  measured.settings.maximum = 1;
  const Correlation curves{.level = std::vector<float>(measured.Points(), 1), .envelope = {}};
  EXPECT_TRUE(CorrelationTable(measured, curves, HeldCurves()).endsWith("\t1.000000\tnan\n"));
}

}  // namespace
}  // namespace qelora::crosslag
