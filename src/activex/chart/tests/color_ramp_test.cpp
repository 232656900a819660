#include "activex/chart/color_ramp.h"

#include <gtest/gtest.h>

#include <cmath>

namespace qelora::chart {
namespace {

TEST(ColorRamp, RunsFromBlackThroughThePureColoursToRed) {
  const struct {
    double level;
    QRgb color;
  } cases[] = {{NAN, qRgb(0, 0, 0)},     {-3, qRgb(0, 0, 0)},      {0.1, qRgb(0, 0, 180)}, {0.2, qRgb(0, 0, 255)},
               {0.3, qRgb(0, 180, 255)}, {0.5, qRgb(0, 255, 180)}, {0.6, qRgb(0, 255, 0)}, {0.7, qRgb(180, 255, 0)},
               {0.8, qRgb(255, 255, 0)}, {0.9, qRgb(255, 180, 0)}, {1, qRgb(255, 0, 0)},   {1e30, qRgb(255, 0, 0)}};
  for (const auto& [level, color] : cases) EXPECT_EQ(RampColor(level), color) << level;
}

TEST(ColorRamp, GreyRunsFromWhiteToBlack) {
  EXPECT_EQ(RampColor(0, Ramp::kGrey), qRgb(255, 255, 255));
  EXPECT_EQ(RampColor(0.5, Ramp::kGrey), qRgb(127, 127, 127));
  EXPECT_EQ(RampColor(1, Ramp::kGrey), qRgb(0, 0, 0));
}

}  // namespace
}  // namespace qelora::chart
