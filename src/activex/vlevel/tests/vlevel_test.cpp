#include <gtest/gtest.h>

#include "activex/vlevel/vlevel_ctrl.h"

namespace qelora::activex {
namespace {

class Vlevel : public testing::Test {
 protected:
  Vlevel() { level_.resize(80, 300); }

  /// The colour in the tube at `value`, where the glass is clear.
  QColor ColorAt(double value) {
    const int y = qRound(294 - (value + 1) / 11.2 * 288);
    return level_.grab().toImage().pixelColor(level_.Layout().Bar().center().x() + 1, y);
  }

  CvlevelCtrl level_;
};

TEST_F(Vlevel, HasTwelveMarksOnThreeHundredPixels) {
  EXPECT_EQ(level_.Layout().GetScale().Step(), 1);
  EXPECT_EQ(level_.Layout().GetScale().MarkCount(), 12);
}

TEST_F(Vlevel, ALongUnitLeavesRoomForTheTube) {
  level_.SetMaxValue(5000);
  level_.SetUnit("об/мин");
  EXPECT_GT(level_.Layout().Bar().width(), 20);
}

TEST_F(Vlevel, TheTrackKeepsEveryPeakPaintedOrNot) {
  EXPECT_EQ(ColorAt(0.5), Qt::blue);
  level_.SetValue(0);
  EXPECT_EQ(ColorAt(0.5), QColor(127, 127, 255));
  level_.SetValue(8);
  level_.SetValue(3);
  EXPECT_EQ(ColorAt(2.9), Qt::blue);
  EXPECT_EQ(ColorAt(3.1), QColor(127, 127, 255));
  EXPECT_EQ(ColorAt(7.9), QColor(127, 127, 255));
  EXPECT_EQ(ColorAt(8.1), Qt::white);
  level_.SetTrack(false);
  EXPECT_EQ(ColorAt(3.1), Qt::white);
}

TEST_F(Vlevel, TheColumnPassesTheEndsOfTheScale) {
  level_.SetTrack(false);
  level_.SetValue(1e30);
  EXPECT_EQ(level_.Value(), 1e30);
  EXPECT_EQ(ColorAt(10.3), Qt::blue);
  level_.SetValue(-50);
  EXPECT_EQ(ColorAt(-1.1), Qt::white);
}

}  // namespace
}  // namespace qelora::activex
