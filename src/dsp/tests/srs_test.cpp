#include "dsp/srs.h"

#include <gmock/gmock.h>

#include <numbers>

#include "dsp/statistics.h"
#include "dsp/tests/judge.h"

namespace qelora::dsp {
namespace {

constexpr double kRateHz = 25'000;

/// 10 g for 10 ms, and a part that rings after it.
std::vector<float> RingingPulse() {
  std::vector<float> record(1000);
  for (int i = 0; i <= 250; ++i) record[i] = static_cast<float>(10 * std::sin(std::numbers::pi * i / 250));
  for (int i = 0; i < 750; ++i) {
    record[250 + i] +=
        static_cast<float>(5 * std::exp(-i / 50.0) * std::sin(2 * std::numbers::pi * 4000 * i / kRateHz));
  }
  return record;
}

TEST(Srs, AgreesWithScipyAtEveryFrequencyAndForEveryPeakKind) {
  const std::vector<float> pulse = RingingPulse();
  const std::vector<double> record(pulse.begin(), pulse.end());
  const std::vector<double> peaks = Judge(pulse, R"(
from scipy import signal
x = np.append(x, np.zeros(12500))
for hz in 2 * 2 ** (np.arange(2292) / 191):
    w = 2 * np.pi * hz / 25000
    b, a, _ = signal.cont2discrete(([0.1 * w, w * w], [1, 0.1 * w, w * w]), 1, 'foh')
    y = signal.lfilter(b.ravel(), a, x)
    results.append(np.array([y.max(), -y.min()])))");
  Srs srs(kRateHz, 2, kRateHz / 4, 0.05);
  ASSERT_EQ(2 * srs.frequencies().size(), peaks.size());
  EXPECT_EQ(srs.UsableCount(), 2271);
  for (const Srs::Peak kind : {Srs::Peak::kNegative, Srs::Peak::kPositive, Srs::Peak::kLargest}) {
    ASSERT_TRUE(srs.Compute(record, kind));
    for (std::size_t i = 0; i < srs.spectrum().size(); ++i) {
      const double positive = peaks[2 * i];
      const double negative = peaks[2 * i + 1];
      const double expected = kind == Srs::Peak::kNegative   ? negative
                              : kind == Srs::Peak::kPositive ? positive
                                                             : std::max(positive, negative);
      ASSERT_NEAR(srs.spectrum()[i] / expected, 1, 1e-6) << srs.frequencies()[i] << " Hz";
    }
  }
}

TEST(Srs, AHalfSineHasItsTextbookSpectrumAndASawToothEndsInItsPeak) {
  std::vector<double> record(251);
  for (int i = 0; i <= 250; ++i) record[i] = 10 * std::sin(std::numbers::pi * i / 250);
  Srs srs(kRateHz, 2, kRateHz / 4, 0.05);
  ASSERT_TRUE(srs.Compute(record));
  const std::size_t top = std::ranges::max_element(srs.spectrum()) - srs.spectrum().begin();
  EXPECT_NEAR(srs.spectrum()[top], 16.52, 0.005);
  EXPECT_NEAR(srs.frequencies()[top], 82.5, 0.5);
  EXPECT_NEAR(MinMax(srs.filter(record, srs.frequencies()[top], 0.05)).max, srs.spectrum()[top], 1e-9);
  // A slow oscillator only feels the velocity 2AD/pi, and damping takes 7 % of its first swing.
  EXPECT_EQ(srs.frequencies()[191], 4);
  EXPECT_NEAR(srs.spectrum()[191], 16 * 10 * 0.01 * 0.93, 0.01);

  for (int i = 0; i <= 250; ++i) record[i] = i / 25.0;
  ASSERT_TRUE(srs.Compute(record));
  EXPECT_NEAR(srs.spectrum()[srs.UsableCount() - 1], 10, 0.2);
}

TEST(Srs, GridIsWholeOctavesAndBadRecordsGiveZeros) {
  EXPECT_THAT(Srs(1000, 2, 9, 0.05, 1).frequencies(), testing::ElementsAre(2, 4, 8));
  for (const auto& [lowest_hz, highest_hz] : {std::pair{2.0, 2.0}, {0.0, 100.0}, {2.0, HUGE_VAL}}) {
    const Srs empty(1000, lowest_hz, highest_hz, 0.05);
    EXPECT_TRUE(empty.frequencies().empty());
    EXPECT_EQ(empty.UsableCount(), 0u);
  }

  Srs srs(1000, 2, 4, 0.05);
  EXPECT_NEAR(srs.frequencies().back(), 3.98551, 1e-5);
  for (const std::vector<double>& record : {std::vector<double>{}, {1, std::nan("")}, {1, HUGE_VAL}}) {
    ASSERT_TRUE(srs.Compute(std::vector{-1.0}));
    EXPECT_THAT(srs.spectrum(), testing::Each(testing::Gt(0)));
    EXPECT_FALSE(srs.Compute(record));
    EXPECT_THAT(srs.spectrum(), testing::Each(0));
  }
}

}  // namespace
}  // namespace qelora::dsp
