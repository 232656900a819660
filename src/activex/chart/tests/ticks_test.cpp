#include "activex/chart/ticks.h"

#include <gtest/gtest.h>

#include <cmath>

namespace qelora::chart {
namespace {

TEST(Ticks, StepIsTheNextTwoFiveOrTen) {
  const struct {
    double span;
    int divisions;
    int tie_factor;
    double step;
  } cases[] = {{100, 8, 10, 20},  {30, 5, 10, 10},  {7, 5, 10, 2},       {0.3, 5, 10, 0.1},
               {100, 10, 10, 20}, {100, 5, 10, 50}, {0.05, 5, 10, 0.01}, {0.05, 5, 2, 0.002},
               {0, 5, 10, 0},     {-1, 5, 10, 0},   {NAN, 5, 10, 0},     {INFINITY, 5, 10, 0}};
  for (const auto& [span, divisions, tie_factor, step] : cases) {
    EXPECT_DOUBLE_EQ(NiceStep(span, divisions, tie_factor), step) << span << " / " << divisions;
  }
  EXPECT_DOUBLE_EQ(TruncatedDecadeStep(3, 6), 1);
}

TEST(Ticks, FineLinesArePowersOfTenAndGiveWayOnAShortScale) {
  EXPECT_DOUBLE_EQ(FineStep(3, 300), 0.1);
  EXPECT_DOUBLE_EQ(FineStep(100, 300), 10);
  EXPECT_EQ(RuledTicks(0, 0.9, 200).size(), 10 + 2);
  EXPECT_EQ(RuledTicks(0, 39, 200).size(), 40 + 8);
  EXPECT_EQ(RuledTicks(0, 39, 100).size(), 8);
}

TEST(Ticks, AWindowFarFromZeroHasTicksThatReadDifferently) {
  const auto ticks = Ticks(1e10 + 0.25, 1.25, 0.5);
  ASSERT_EQ(ticks, (std::vector{1e10 + 0.5, 1e10 + 1, 1e10 + 1.5}));
  EXPECT_EQ(TickLabel(ticks[0], 0.5), "10000000000.5");
  EXPECT_EQ(TickLabel(3 * 0.1, 0.1), "0.3");
  EXPECT_EQ(TickLabel(Ticks(-0.5, 1, 1).at(0), 1), "0");
}

TEST(Ticks, ASenselessWindowHasNone) {
  for (const double bad : {0.0, -1.0, double{NAN}, double{INFINITY}}) {
    EXPECT_TRUE(Ticks(0, bad, 1).empty()) << bad;
    EXPECT_TRUE(Ticks(0, 1, bad).empty()) << bad;
  }
  EXPECT_TRUE(Ticks(NAN, 1, 1).empty());
  EXPECT_TRUE(Ticks(0, 1e30, 1).empty());
}

}  // namespace
}  // namespace qelora::chart
