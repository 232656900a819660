#include "activex/tracklevel/tracklevel_ctrl.h"

#include <gtest/gtest.h>

#include <QSignalSpy>
#include <QTest>

namespace qelora::activex {
namespace {

class TrackLevelTest : public testing::Test {
 protected:
  void SetUp() override { slider_.resize(211, 24); }

  void Configure(double minimum, double maximum, double value, double step) {
    slider_.SetValue(value);
    slider_.SetMinimum(minimum);
    slider_.SetMaximum(maximum);
    slider_.SetStep(step);
  }

  CTracklevelCtrl slider_;
  QSignalSpy changes_{&slider_, &CTracklevelCtrl::ValueChanged};
};

TEST_F(TrackLevelTest, FollowsADragInStepsAndStopsAtItsLimits) {
  Configure(100, 300, 200, 5);
  QTest::mousePress(&slider_, Qt::LeftButton, {}, {108, 12});
  EXPECT_EQ(slider_.Value(), 200);
  EXPECT_EQ(changes_.size(), 0) << "neither the host's settings nor taking hold of the thumb is a change";
  QTest::mouseMove(&slider_, {159, 12});
  EXPECT_EQ(changes_.last()[0].toDouble(), 250);
  QTest::mouseMove(&slider_, {900, 12});
  QTest::mouseRelease(&slider_, Qt::LeftButton, {}, {900, 12});
  EXPECT_EQ(changes_.last()[0].toDouble(), 300);
}

TEST_F(TrackLevelTest, AWideRangeHasItsGeometricMeanInTheMiddle) {
  Configure(0.01, 10000, 0.01, 0.01);
  QTest::mouseClick(&slider_, Qt::LeftButton, {}, {105, 12});
  EXPECT_NEAR(slider_.Value(), 10, 0.5);
}

TEST_F(TrackLevelTest, KeysMoveByAtLeastOneStepAndADisabledOrEmptySliderStays) {
  Configure(1, 30, 5, 1);
  QTest::keyClick(&slider_, Qt::Key_Right);
  EXPECT_EQ(slider_.Value(), 6);
  QTest::keyClick(&slider_, Qt::Key_Home);
  QTest::keyClick(&slider_, Qt::Key_Left);
  EXPECT_EQ(slider_.Value(), 1);
  EXPECT_EQ(changes_.size(), 2);

  slider_.setEnabled(false);
  QTest::mouseClick(&slider_, Qt::LeftButton, {}, {150, 12});
  slider_.setEnabled(true);
  Configure(7, 7, 7, 1);
  QTest::mouseClick(&slider_, Qt::LeftButton, {}, {150, 12});
  EXPECT_EQ(changes_.size(), 2);
}

}  // namespace
}  // namespace qelora::activex
