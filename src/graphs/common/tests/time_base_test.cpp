#include "graphs/common/time_base.h"

#include <gtest/gtest.h>

namespace qelora::graphs {
namespace {

TEST(TimeBase, CountsWholeSamplesAndKeepsToItsBounds) {
  const struct {
    float rate_hz;
    int decade;
    double asked_s, interval_s;
    int length;
  } cases[] = {{25'000, 0, 100, 5, 125'000},
               {25'000, 1, 0.4, 0.4, 1000},
               {10'000, 2, 0.29, 0.29, 29},
               {25'000, 2, 0.11, 0.11, 27},
               {25'000, 0, 1e-5, 1e-5, 10}};
  for (const auto& [rate_hz, decade, asked_s, interval_s, length] : cases) {
    const TimeBase base = FitTimeBase(rate_hz, decade, asked_s, 10, 125'000);
    EXPECT_EQ(base.length, length) << asked_s;
    EXPECT_DOUBLE_EQ(base.interval_s, interval_s);
  }
  EXPECT_DOUBLE_EQ(FitTimeBase(25'000, 0, 1e-5, 10, 125'000).Duration(), 0.0004);
}

TEST(TimeBase, TheFastestChannelLimitsTheSweep) {
  EXPECT_EQ(SamplesInRings(std::vector{25'000.f, 12'500.f}, 0, 0.5), 125'000);
  EXPECT_EQ(SamplesInRings(std::vector{25'000.f, 50'000.f}, 0, 0.5), 62'500);
  // 250 Hz come from the 1250 Hz of the slower channel's decade 1.
  EXPECT_EQ(SamplesInRings(std::vector{25'000.f, 12'500.f}, 2, 0.5), 5000);
}

TEST(TimeBase, FormatsSuitTheResolutionAndAnyName) {
  EXPECT_EQ(TimeFormat({25'000, 1, 25'000}), "t = %5.5f с");
  EXPECT_EQ(ValueFormat({.name = "5%d", .unit = "%", .max_level = 10'000, .min_level = 0.3f}), "5%%d = %5.1f %%");
}

}  // namespace
}  // namespace qelora::graphs
