#include "dsp/srs.h"

#include <gmock/gmock.h>

#include <numbers>

#include "dsp/statistics.h"
#include "dsp/tests/judge.h"

namespace qelora::dsp {
namespace {

/// 10 g for 10 ms at 25 kHz, and then rest for more than a period of the slowest oscillator.
std::vector<float> HalfSinePulse() {
  std::vector<float> record(15'000);
  for (int i = 0; i <= 250; ++i) record[i] = static_cast<float>(10 * std::sin(std::numbers::pi * i / 250));
  return record;
}

TEST(Srs, HalfSineAgreesWithScipyForEveryPeakKind) {
  const std::vector<float> pulse = HalfSinePulse();
  const std::vector<double> record(pulse.begin(), pulse.end());
  const std::vector<double> peaks = Judge(pulse, R"(
from scipy import signal
for hz in 2 * 2 ** (np.arange(2271) / 191):
    w = 2 * np.pi * hz / 25000
    b, a, _ = signal.cont2discrete(([0.1 * w, w * w], [1, 0.1 * w, w * w]), 1, 'foh')
    y = signal.lfilter(b.ravel(), a, x)
    results.append(np.array([np.abs(y).max()])))");
  std::vector<double> mirrored(record.size());
  std::ranges::transform(record, mirrored.begin(), std::negate{});
  Srs srs(25'000, 2, 6250, 0.05);
  ASSERT_EQ(srs.UsableCount(), peaks.size());
  using enum Srs::Peak;
  for (const auto& [peak, upwards] :
       {std::pair{kNegative, false}, {kPositive, true}, {kLargest, false}, {kLargest, true}}) {
    ASSERT_TRUE(srs.Compute(upwards ? record : mirrored, peak));
    for (std::size_t i = 0; i < peaks.size(); ++i) {
      ASSERT_NEAR(srs.spectrum()[i] / peaks[i], 1, 0.002) << srs.frequencies()[i] << " Hz";
    }
  }

  const std::size_t top = std::ranges::max_element(srs.spectrum()) - srs.spectrum().begin();
  EXPECT_NEAR(srs.spectrum()[top], 16.52, 0.005);
  EXPECT_NEAR(srs.frequencies()[top], 82.5, 0.5);
  EXPECT_EQ(srs.frequencies()[11 * 191], 4096);
  EXPECT_NEAR(srs.spectrum()[11 * 191], 10.00, 0.005);
  EXPECT_NEAR(MinMax(srs.filter(record, srs.frequencies()[top], 0.05)).max, srs.spectrum()[top], 1e-9);

  // A stiff oscillator follows the pulse, and hardly swings to its other side.
  ASSERT_TRUE(srs.Compute(record, kNegative));
  EXPECT_LT(srs.spectrum()[11 * 191], 0.2);
}

TEST(Srs, OscillatorsThatWouldDivergeReadZeroAndAreNotUsable) {
  const std::vector<float> pulse = HalfSinePulse();
  const std::vector<double> record(pulse.begin(), pulse.end());
  const struct {
    double rate_hz;
    std::size_t usable, count;
  } cases[] = {{25'000, 2271, 2292}, {20'000, 2211, 2292}, {1000, 1316, 1337}};
  for (const auto& [rate_hz, usable, count] : cases) {
    Srs srs(rate_hz, 2, rate_hz / 4, 0.05);
    EXPECT_EQ(srs.frequencies().size(), count);
    EXPECT_EQ(srs.UsableCount(), usable);
    ASSERT_TRUE(srs.Compute(record));
    EXPECT_NEAR(srs.spectrum()[usable - 1], 10, 0.1);
    EXPECT_LT(MinMax(srs.spectrum()).max, 17);
    for (std::size_t i = 0; i < count; ++i) {
      if (srs.frequencies()[i] > 0.305 * rate_hz) {
        EXPECT_EQ(srs.spectrum()[i], 0);
      }
    }
    EXPECT_EQ(MinMax(srs.filter(record, 0.31 * rate_hz, 0.05)).Peak(), 0);
  }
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
    // The highest value of a response that stays below zero counts by its magnitude.
    ASSERT_TRUE(srs.Compute(std::vector{-1.0}, Srs::Peak::kPositive));
    EXPECT_NEAR(srs.spectrum()[0], 6.544e-4, 1e-7);
    EXPECT_FALSE(srs.Compute(record));
    EXPECT_THAT(srs.spectrum(), testing::Each(0));
  }
}

}  // namespace
}  // namespace qelora::dsp
