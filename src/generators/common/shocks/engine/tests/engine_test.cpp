#include <gmock/gmock.h>

#include <future>
#include <numbers>

#include "dsp/arithmetic.h"
#include "generators/common/shocks/engine/series_results.h"

namespace qelora::shaker {
namespace {

constexpr double kRateHz = 25'000;

TEST(InverseResponse, IsThatOfAKnownFilterWithoutItsDelayAndNothingOutsideTheBand) {
  constexpr int kLength = 16'384;
  constexpr float kEcho = 0.3f;
  dsp::RandomIntegers random;
  dsp::RealFft source(kLength);
  const std::span<const float> drive = RandomPhaseNoise(source, std::vector<float>(kLength / 2, 1), 1, 40, random);
  for (const int delay : {100, -100}) {
    std::vector<float> response(kLength);
    const auto at = [&](int i) { return drive[(i + kLength) % kLength]; };
    for (int i = 0; i < kLength; ++i) response[i] = 7 + 0.01f * (at(i - delay) + kEcho * at(i - delay - 3));

    ResponseEstimator estimator({kRateHz, kLength, 2, 500, 5000});
    const InverseResponse inverse = estimator.EstimateInverseResponse(drive, response);
    EXPECT_DOUBLE_EQ(inverse.delay_s * kRateHz, delay);
    ASSERT_EQ(inverse.magnitude.size(), kLength / 4);
    for (const int bin : {200, 700, 1500}) {
      const auto expected = 100.0 / (1.0 + std::polar<double>(kEcho, -3 * 2 * std::numbers::pi * bin / (kLength / 2)));
      EXPECT_NEAR(inverse.magnitude[bin], std::abs(expected), 0.2) << bin;
      EXPECT_NEAR(inverse.phase[bin], std::arg(expected), 0.002) << bin;
    }
    for (const int bin : {100, 2000}) {
      EXPECT_FLOAT_EQ(inverse.magnitude[bin], 0.001f);
      EXPECT_EQ(inverse.phase[bin], 0);
    }
  }
}

TEST(ResponseEstimator, HearsADriveFarBelowTheSensorsOwnNoiseAndNeverWhereThereIsNone) {
  constexpr int kLength = 32'768;
  dsp::RandomIntegers random;
  dsp::RealFft source(kLength);
  std::vector<float> band(kLength / 2);
  std::fill_n(band.begin(), 4000, 1);
  const auto noise = [&](const std::vector<float>& amplitudes) {
    const std::span<const float> samples = RandomPhaseNoise(source, amplitudes, 1, 1, random);
    return std::vector<float>(samples.begin(), samples.end());
  };
  ResponseEstimator estimator({kRateHz, kLength, 1, 0, 3000});
  for (int record = 0; record < 100; ++record) {
    const std::vector<float> drive = noise(band);
    std::vector<float> heard = noise(std::vector<float>(kLength / 2, 1));
    for (int i = 0; i < kLength; ++i) heard[i] += static_cast<float>(std::sin(2 * std::numbers::pi * 50 * i / kRateHz));
    EXPECT_FALSE(estimator.HasAnswer(drive, heard));
    for (int i = 0; i < kLength; ++i) heard[i] += drive[(i + kLength - 50) % kLength] / 10;
    EXPECT_TRUE(estimator.HasAnswer(drive, heard));
  }
  EXPECT_FALSE(estimator.HasAnswer(noise(band), std::vector<float>(kLength)));
}

TEST(SpectrumWorker, TheMeanHoldsEveryShockHoweverFastTheyCome) {
  constexpr int kShocks = 9;
  std::promise<ShockSpectra> result;
  std::vector<float> pulse(1000);
  std::fill_n(pulse.begin() + 100, 50, 1);
  SpectrumWorker worker(kRateHz, pulse, [&](const ShockSpectra& spectra) {
    if (spectra.shocks == kShocks) result.set_value(spectra);
  });
  for (int shock = 1; shock <= kShocks; ++shock) {
    std::vector<float> record = pulse;
    dsp::Scale(record, static_cast<float>(shock));
    worker.Add(record);
  }
  const ShockSpectra spectra = result.get_future().get();
  ASSERT_EQ(spectra.frequencies_hz.size(), 2271);
  EXPECT_EQ(spectra.frequencies_hz[0], 2);
  EXPECT_NEAR(spectra.profile[1700], 1.85, 0.02) << "the overshoot of a step at 5 % damping";
  EXPECT_NEAR(spectra.last[1700] / spectra.profile[1700], 9, 1e-3);
  EXPECT_NEAR(spectra.average[1700] / spectra.profile[1700], 5, 1e-3);
}

TEST(SeriesResults, OnlyCountedShocksMakeRowsAndMeansAndAFailedReadKeepsTheLastRecord) {
  SeriesResults results;
  results.Add({.shock = HeardShock{{1}, {1}, {{1}}}});
  results.Add({.shock = HeardShock{{10}, {10}, {{20}}, true}});
  results.Add({.shock = HeardShock{{12}, {12}, {{}}, true}});
  ASSERT_EQ(results.table.size(), 2);
  EXPECT_EQ(results.table[0].acceleration, 10);
  EXPECT_THAT(results.control.average, testing::ElementsAre(11));
  EXPECT_THAT(results.Sensor(0).last, testing::ElementsAre(20));
  EXPECT_THAT(results.Sensor(0).average, testing::ElementsAre(20));

  results.Add({.status = {.stage = Stage::kPreliminary, .shocks_done = 2}, .shock = HeardShock{{1}, {1}, {{1}}}});
  EXPECT_THAT(results.control.last, testing::ElementsAre(12))
      << "a preliminary one after a pause is none of the test's";
}

}  // namespace
}  // namespace qelora::shaker
