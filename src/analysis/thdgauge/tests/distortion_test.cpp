#include "analysis/thdgauge/distortion.h"

#include <gmock/gmock.h>

#include "analysis/thdgauge/report.h"
#include "dsp/arithmetic.h"
#include "support/signals.h"

namespace qelora::thdgauge {
namespace {

constexpr int kRateHz = 25'000;

struct Overtone {
  int number;
  double peak;
  double degrees = 0;
};

/// Starts `start_degrees` into the fundamental's period.
std::vector<float> Tones(std::size_t length, double cycles_per_sample, const std::vector<Overtone>& tones,
                         double start_degrees = 0) {
  std::vector<float> sum(length);
  for (const auto& [number, peak, degrees] : tones) {
    dsp::Add(sum, test::SineBlock(length, number * cycles_per_sample, peak, degrees + number * start_degrees));
  }
  return sum;
}

Distortion MeasureTones(double hz, const std::vector<Overtone>& tones, double threshold = 1e-4) {
  return DistortionMeter(kRateHz, kRateHz, threshold).Measure(Tones(kRateHz, hz / kRateHz, tones, 77));
}

TEST(DistortionMeter, FindsHighHarmonicsOfAToneBetweenBins) {
  for (const int number : {2, 15, 31}) {
    const Distortion result = MeasureTones(100.04, {{1, 1}, {number, 0.1}});
    ASSERT_EQ(result.harmonics.size(), 2);
    EXPECT_EQ(result.harmonics[1].number, number);
    EXPECT_NEAR(result.harmonics[1].frequency_hz, number * 100.04, 0.1);
    EXPECT_NEAR(result.coefficient, 0.1, 0.001);
  }
}

TEST(DistortionMeter, RebuildsBothPeriodsFromTheRisingZero) {
  const std::vector<Overtone> counted{{2, 0.2, 40}, {7, 0.1, -110}, {32, 0.05, 15}};
  std::vector<Overtone> all{{1, 1}, {40, 0.05, 90}};
  all.insert(all.end(), counted.begin(), counted.end());
  for (const double hz : {100.04, 123.457, 50.0}) {
    const Distortion result = MeasureTones(hz, all);
    constexpr int kPoints = 65'536;
    EXPECT_THAT(result.signal_period,
                testing::Pointwise(testing::FloatNear(0.01f), Tones(kPoints, 1.0 / kPoints, all)));
    EXPECT_THAT(result.distortion_period,
                testing::Pointwise(testing::FloatNear(0.003f), Tones(kPoints, 1.0 / kPoints, counted)));
    EXPECT_NEAR(result.coefficient, std::hypot(0.2, 0.1, 0.05), 0.002) << "the 40th does not count";
  }
}

TEST(DistortionMeter, ReadsTheFloorWhenNothingReachesTheThreshold) {
  const Distortion faint = MeasureTones(1000, {{1, 1}, {3, 0.0009}}, 0.001);
  EXPECT_EQ(faint.harmonics.size(), 1);
  EXPECT_EQ(CoefficientRow(faint, true).level, "-110.00дБ");

  for (const int length : {1, 2, 3, 1000}) {
    const Distortion constant = DistortionMeter(length, kRateHz, 0).Measure(std::vector<float>(length, 5));
    EXPECT_THAT(constant.harmonics, testing::IsEmpty());
    EXPECT_EQ(CoefficientRow(constant, false).level, "0.000%");
    EXPECT_THAT(constant.signal_period, testing::Each(0));
  }
}

TEST(DistortionReport, HasTwoHarmonicsToALineAndThenThePeriods) {
  const Distortion result{.harmonics = {{1, 50, 1}, {2, 100, 0.03}, {3, 150, 0.04}},
                          .coefficient = 0.05,
                          .signal_period = {0, 1.5},
                          .distortion_period = {0.25, -1}};
  const ReportFacts facts{"Вход %d", "мВ", "", 0.5, false, QDateTime({2024, 2, 9}, {7, 5, 3})};
  EXPECT_EQ(ReportText(result, facts),
            "Анализ нелинейных искажений\n"
            "Вход %d            Временной интервал: 0.5 с      Дата:   09-02-2024      Время:   7:05:03\n"
            "Коэффициент гармоники       50.00Гц      5.000%\n"
            "Гармоника1       50.00Гц    100.000%        Гармоника2      100.00Гц      3.000%        \n"
            "Гармоника3      150.00Гц      4.000%        \n"
            "Фаза\tВход %d\tИскажения\nгр.\tмВ\tмВ\n"
            "0.000000\t0.000000\t0.250000\n180.000000\t1.500000\t-1.000000\n");
}

}  // namespace
}  // namespace qelora::thdgauge
