#include <gtest/gtest.h>

#include <QSignalSpy>

#include "activex/vslider/vslider_ctrl.h"
#include "support/input.h"

namespace qelora::activex {
namespace {

class Vslider : public testing::Test {
 protected:
  Vslider() { slider_.resize(70, 300); }

  double Reported() const { return changes_.last()[0].toDouble(); }

  CvsliderCtrl slider_;
  QSignalSpy changes_{&slider_, &CvsliderCtrl::ModifyValue};
};

TEST_F(Vslider, HasTwelveMarksAndTheWheelMovesHalfOfOneAndWrapsAround) {
  EXPECT_EQ(slider_.Layout().GetScale().Step(), 1);
  EXPECT_EQ(slider_.Layout().GetScale().MarkCount(), 12);
  test::TurnWheel(slider_, -4);
  EXPECT_NEAR(Reported(), -1, 1e-9);
  test::TurnWheel(slider_, -1);
  EXPECT_EQ(Reported(), 10.2);
  test::TurnWheel(slider_, 1);
  EXPECT_EQ(Reported(), -1);
}

TEST_F(Vslider, FollowsADragAndSnapsToItsEnds) {
  for (const auto& [y, value] : {std::pair{150, 4.6}, {78, 7.4}, {12, 10.2}, {500, -1.0}}) {
    test::DragTo(slider_, {50, y});
    EXPECT_NEAR(Reported(), value, 1e-9);
  }
  test::MoveMouse(slider_, {50, 150});
  EXPECT_EQ(changes_.size(), 4);
}

TEST_F(Vslider, KeepsItsLimitsInOrderAndItsValueBetweenThem) {
  slider_.SetMinValue(20);
  EXPECT_EQ(std::pair(slider_.MinValue(), slider_.MaxValue()), std::pair(10.2, 20.0));
  EXPECT_EQ(Reported(), 10.2);
  slider_.SetMaxValue(10.2);
  slider_.SetValue(50);
  EXPECT_DOUBLE_EQ(Reported(), 11.2);
}

}  // namespace
}  // namespace qelora::activex
