#include <gmock/gmock.h>

#include <numeric>

#include "analysis/histview/result_file.h"
#include "analysis/histview/settings.h"
#include "formats/dtu_reader.h"
#include "support/home.h"
#include "support/process.h"
#include "support/signals.h"

namespace qelora::histview {
namespace {

using testing::ElementsAre;

constexpr float kFullScale = 10'000;
constexpr float kCode = kFullScale / 32'768;

Axis VoltageAxis(float step) {
  return Axis::ByVoltage(kFullScale, kCode, step);
}

Distribution FitAll(const Axis& axis, std::span<const float> samples, YMode mode, const Laws& laws) {
  SlidingCounts counts(axis, samples.size(), 1);
  counts.Add(samples);
  return DistributionFitter(axis, mode, laws).Fit(counts);
}

std::vector<float> VoltOfNoise() {
  return test::NoiseBlock(250'000, std::normal_distribution<float>(0, 1000));
}

TEST(HistogramAxis, CoversTheRangeInEqualColumns) {
  const Axis thirteen = VoltageAxis(1530);
  ASSERT_EQ(thirteen.columns, 13);
  EXPECT_THAT((std::vector{thirteen.ColumnOf(-1e9f), thirteen.ColumnOf(0), thirteen.ColumnOf(8400),
                           thirteen.ColumnOf(8500), thirteen.ColumnOf(kFullScale)}),
              ElementsAre(0, 6, 11, 12, 12));

  const Axis codes = Axis::ByCodes(32'767 * kCode, kCode, 1);
  EXPECT_EQ(codes.columns, 65'536);
  EXPECT_EQ(Axis::ByCodes(kFullScale, kCode / 256, 3).columns, 1 << 18);
}

TEST(HistogramAxis, EveryCodeHasAColumnOfItsOwn) {
  constexpr float kCodeOfASensor = 10 / 0.0317f / 32'768;  // No whole number of binary digits.
  const Axis codes = Axis::ByCodes(32'768 * kCodeOfASensor, kCodeOfASensor, 1);
  for (int code = -32'768; code < 32'768; ++code) {
    ASSERT_EQ(codes.Offset(codes.ColumnOf(code * kCodeOfASensor)), code);
  }
}

TEST(HistogramFigures, ASineReadsTheSameAtAnyStep) {
  const std::vector<float> sine = test::SineBlock(250'000, 123.457 / 25'000, 5000);
  for (const float step : {9.7656f, 0.6104f, 7.0f}) {
    const auto [mean, deviation, variance, asymmetry, excess, peak_factor, field, centre] =
        FitAll(VoltageAxis(step), sine, YMode::kCounts, {}).Figures();
    EXPECT_NEAR(mean, 0, step + 1);
    EXPECT_NEAR(deviation, 3535, 3);
    EXPECT_NEAR(variance, 12.5e6, 2e4);
    EXPECT_NEAR(asymmetry, 0, 0.01);
    EXPECT_NEAR(excess, -1.5, 0.01);
    EXPECT_NEAR(peak_factor, 1.414, 0.005);
    EXPECT_NEAR(field, 10'000, 2 * step);
    EXPECT_NEAR(centre, 0, 2 * step);
  }
}

TEST(HistogramFigures, TheMeanAndTheCentreAreTrueAtAnyStep) {
  std::vector<float> noise = VoltOfNoise();
  for (float& sample : noise) sample = std::round((sample + 1234) / kCode) * kCode;
  const double mean = std::accumulate(noise.begin(), noise.end(), 0.0) / noise.size();
  const auto [lowest, highest] = std::ranges::minmax(noise);
  const double centre = (lowest + highest) / 2;
  for (const float step : {625.0f, 680.0f, 9.7656f, kCode}) {  // Of the second there are 29, and one lies around zero.
    const auto figures = FitAll(VoltageAxis(step), noise, YMode::kCounts, {}).Figures();
    EXPECT_NEAR(figures[0], mean, 0.005 * step + 1e-3) << step;
    EXPECT_NEAR(figures[7], centre, 0.5 * step + 1e-3) << step;
  }
  const auto codes = FitAll(Axis::ByCodes(kFullScale, kCode, 12), noise, YMode::kCounts, {}).Figures();
  EXPECT_NEAR(codes[0], mean / kCode, 10);
}

TEST(HistogramFigures, NormalNoiseHasTheSameEntropyInEveryMode) {
  for (const auto& [mode, sum_or_last] :
       {std::pair{YMode::kCounts, 250'000}, {YMode::kDensity, 1}, {YMode::kProbability, 1}}) {
    const Distribution result = FitAll(VoltageAxis(9.7656f), VoltOfNoise(), mode, {.normal = true});
    EXPECT_NEAR(result.comparisons.entropy_quality, 1, 0.01);
    for (const std::vector<float>& curve : {result.histogram, result.curves[kNormal]}) {
      const double whole =
          mode == YMode::kProbability ? curve.back() : std::accumulate(curve.begin(), curve.end(), 0.0);
      EXPECT_NEAR(whole / sum_or_last, 1, 1e-4);
    }
  }
}

TEST(HistogramFigures, TheEntropyTakesSmallAndLargeCountsAlike) {
  for (const std::uint32_t unit : {1, 200, 100'000}) {
    EXPECT_NEAR(EntropyOf(std::vector{unit, 0u, 2 * unit, unit}), 1.5 * std::log(2), 1e-7);
  }
}

TEST(HistogramFigures, TheDeviationIsRelativeToTheHistogramAndCountsEmptyColumns) {
  EXPECT_DOUBLE_EQ(DeviationPerCent(std::vector{4.f, 0.f, 2.f, 1.f}, std::vector{5.f, 9.f, 1.f, 1.f}), 75.0 / 4);
}

TEST(HistogramLaws, ChiSquareIsThatOfTheValueInTheChannelsUnit) {
  const float code = 100 / 32'768.0f;
  for (const Axis& axis : {Axis::ByVoltage(100, code, 0.1f), Axis::ByCodes(100, code, 6)}) {
    const std::vector<float> law =
        FitAll(axis, std::vector{1.0f}, YMode::kProbability, {.chi_square = true}).curves[kChiSquare];
    // With two degrees of freedom half of it lies below 2 ln 2.
    const auto median = std::ranges::lower_bound(law, 0.5f) - law.begin();
    EXPECT_NEAR(static_cast<double>(median) / axis.columns, 0.5 + 2 * std::log(2) / 200, 1.0 / axis.columns);
  }
}

TEST(HistogramLaws, AgreeWithScipy) {
  const Axis axis = VoltageAxis(9.7656f);
  const Moments moments{.mean = 20.5, .variance = 10'000, .deviation = 100};
  std::vector<float> ours = NormalLaw(axis.columns, moments);
  for (const std::vector<float>& law :
       {HarmonicLaw(axis.columns, moments), ChiSquareLaw(axis.columns, 1, 0.05), ChiSquareLaw(axis.columns, 2, 0.05),
        ChiSquareLaw(axis.columns, 7, 0.05), ChiSquareLaw(axis.columns, 15, 0.05)}) {
    ours.insert(ours.end(), law.begin(), law.end());
  }
  EXPECT_THAT(ours, testing::Pointwise(testing::FloatNear(1e-7f), test::PythonNumbers(R"(
import numpy as np, scipy.stats as s
x, peak = np.arange(2048) - 1024, 100 * 2**0.5
for p in [s.norm.pdf(x, 20.5, 100), s.arcsine.pdf(x, 20.5 - peak, 2 * peak)] + [
    s.chi2.cdf((x + 1) / 20, k) - s.chi2.cdf(x / 20, k) for k in (1, 2, 7, 15)]:
    print(*p / p.sum()))")));
}

TEST(SlidingCounts, ForgetsTheOldestSlotHoweverTheSamplesArrive) {
  SlidingCounts counts(VoltageAxis(5000), 3, 2);
  const std::vector<float> samples{-9000, -9000, -9000, -1, -1, 1, 9000, 9000, 1, 1};
  std::span<const float> rest = counts.Add(std::span(samples).first(2));
  EXPECT_FALSE(counts.IsAtSlotEnd());
  rest = counts.Add(counts.Add(std::span(samples).subspan(2)));
  EXPECT_THAT(counts.counts(), ElementsAre(3, 2, 1, 0));
  EXPECT_THAT(counts.Add(rest), ElementsAre(1));
  EXPECT_TRUE(counts.IsAtSlotEnd());
  EXPECT_THAT(counts.counts(), ElementsAre(0, 2, 2, 2));
  EXPECT_EQ(counts.total(), 6);
}

TEST(HistogramFile, IsReadBackLineByLineAndShownInEveryMode) {
  const Axis axis = VoltageAxis(5000);
  const Distribution saved = FitAll(axis, std::vector{-1.f, 1.f, 1.f, 1.f}, YMode::kDensity, {.chi_square = true});
  const QString text = TableText(saved, {"Вход", "мВ", QDateTime({2024, 2, 9}, {7, 5, 3})});
  EXPECT_EQ(text,
            "Гистограмма\nВход\nДата:   09-02-2024\nВремя:   7:05:03\nстолбец\tГистограмма\tХи-квадрат\nмВ\t \t \n"
            "-10000.000000\t0.000000\t0.000000\n-5000.000000\t0.250000\t0.000000\n"
            "0.000000\t0.750000\t1.000000\n5000.000000\t0.000000\t0.000000\n");

  const Distribution codes = FitAll(Axis::ByCodes(2 * kCode, kCode, 1), std::vector<float>(3), YMode::kCounts, {});
  EXPECT_TRUE(
      TableText(codes, {"Вход", std::nullopt, {}}).endsWith("-2\t0.000000\n-1\t0.000000\n0\t3.000000\n1\t0.000000\n"));

  for (const char* unit : {"1", "-"}) {
    const QByteArray bytes = TableText(saved, {"Вход", unit, QDateTime({2024, 2, 9}, {7, 5, 3})}).toUtf8();
    const formats::DtuTable table = formats::ParseTable(bytes, formats::TableVariant::kDtu);
    ASSERT_FALSE(table.columns.empty());
    EXPECT_EQ(table.columns[0].unit, unit);
    EXPECT_EQ(table.columns[0].values.size(), 4);
  }

  const QString path = test::WriteFile(test::ScratchPath("a.dtu"), (text + "1 nan\n1 1e99\n7\n1 2\n").toUtf8());
  EXPECT_THAT(*ReadReference(path, 9), ElementsAre(0, 0.25, 0.75, 0, 0, 0, 0, 2, 0));
  EXPECT_FALSE(ReadReference(path + "x", 9));

  SlidingCounts counts(axis, 8, 1);
  counts.Add(std::vector<float>(8, 1));
  const auto shown = [&](YMode mode) {
    DistributionFitter fitter(axis, mode, {});
    fitter.SetReference(*ReadReference(path, 3));
    return fitter.Fit(counts).curves[kReference];
  };
  EXPECT_THAT(shown(YMode::kCounts), ElementsAre(0, 2, 6, 0));
  EXPECT_THAT(shown(YMode::kProbability), ElementsAre(0, 0.25, 1, 1));
}

TEST(HistogramSettings, WhatIsOutOfRangeTakesItsFallback) {
  const frame::ChannelInfo channel{.max_level = 1024};
  Settings settings{.by_voltage = 9, .y_mode = YMode{3}, .interval_s = 0.05f, .averaging_s = 0.95f, .step = 103};
  settings.degrees_of_freedom = 16;
  Validate(settings, channel);
  EXPECT_EQ(settings.y_mode, YMode::kCounts);
  EXPECT_THAT((std::vector{settings.interval_s, settings.averaging_s, settings.step}), ElementsAre(10, 1, 1.0f / 1024));
  EXPECT_EQ(settings.degrees_of_freedom, 2);

  settings = {.interval_s = 5, .averaging_s = 10, .step = NAN};
  Validate(settings, channel);
  EXPECT_THAT((std::vector{settings.interval_s, settings.averaging_s, settings.step}), ElementsAre(5, 0.1f, 1));
}

}  // namespace
}  // namespace qelora::histview
