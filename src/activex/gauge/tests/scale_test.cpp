#include "activex/gauge/scale.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "activex/gauge/scale_painting.h"

namespace qelora::activex {
namespace {

std::string Labels(const Scale& scale) {
  QStringList texts;
  for (const ScaleLabel& label : scale.Labels()) texts << LabelText(label.number, label.decimals);
  return texts.join(' ').toStdString();
}

TEST(Scale, VerticalLabelsFollowTheRangeAndTheHeight) {
  const struct {
    double min, max, height;
    int exponent;
    const char* labels;
  } cases[] = {
      {-1, 10.2, 300, 0, "-1 0 1 2 3 4 5 6 7 8 9 10.2"},
      {-7.3, -1.2, 200, 0, "-7.3 -6 -5 -4 -3 -2 -1.2"},
      {0, 5000, 200, 3, "0 1 2 3 4 5"},
      {0, 10000, 150, 3, "0 2 4 6 8 10"},
      {0, 0.05, 200, -2, "0 1 2 3 4 5"},
      {-20000, 0, 140, 4, "-2 -1.5 -1.0 -0.5 0"},
      {100, 110, 132, 0, "100 102 104 106 108 110"},
      {100, 112.5, 132, 0, "100 102.5 105.0 107.5 110.0 113"},
      {0.25, 42.5, 131, 0, "0.25 42.5"},
      {100, 100.2, 300, 0, "100 100"},
      {0, 10, 59, 0, ""},
  };
  for (const auto& [min, max, height, exponent, labels] : cases) {
    const Scale scale = Scale::Vertical(min, max, height - 12, 12);
    EXPECT_EQ(Labels(scale), labels);
    EXPECT_EQ(scale.Exponent(), exponent) << labels;
  }
}

TEST(Scale, HorizontalStepsLeaveRoomForTheirLabels) {
  EXPECT_EQ(Labels(Scale::Horizontal(0, 10, 270, 5)), "0 1 2 3 4 5 6 7 8 9 10");
  EXPECT_EQ(Labels(Scale::Horizontal(0, 100, 270, 5)), "0 20 40 60 80 100");
  EXPECT_EQ(Labels(Scale::Horizontal(0, 1000, 270, 5)), "0 250 500 750 1000");
}

TEST(Scale, TicksRunOnBeyondTheLastMark) {
  const auto ticks = Scale::Vertical(-1, 10.2, 288, 12).Ticks(true);
  EXPECT_EQ(ticks.size(), 113);
  EXPECT_EQ(std::ranges::count(ticks, TickKind::kFull, &ScaleTick::kind), 13);
  EXPECT_EQ(std::ranges::count(ticks, TickKind::kHalf, &ScaleTick::kind), 11);
}

TEST(Scale, EqualOrSenselessLimitsMakeAnEmptyScale) {
  for (const double max : {5.0, std::numeric_limits<double>::infinity(), std::numeric_limits<double>::quiet_NaN()}) {
    for (const Scale& scale : {Scale::Vertical(5, max, 288, 12), Scale::Horizontal(5, max, 288, 5)}) {
      EXPECT_TRUE(scale.Ticks(true).empty());
      EXPECT_TRUE(scale.Labels().empty());
    }
    EXPECT_EQ(RangeFraction(7, 5, max), 0);
  }
}

}  // namespace
}  // namespace qelora::activex
