#include <gtest/gtest.h>

#include <QSignalSpy>

#include "activex/hslider/hslider_ctrl.h"
#include "support/input.h"

namespace qelora::activex {
namespace {

class Hslider : public testing::Test {
 protected:
  Hslider() { slider_.resize(330, 72); }

  double Reported() const { return changes_.last()[0].toDouble(); }

  ChsliderCtrl slider_;
  QSignalSpy changes_{&slider_, &ChsliderCtrl::ModifyValue};
};

TEST_F(Hslider, FollowsADragAndTheWheelWrapsAround) {
  for (const auto& [x, value] : {std::pair{165, 5.0}, {-40, 0.0}, {900, 10.0}, {285, 9.0}}) {
    test::DragTo(slider_, {x, 60});
    EXPECT_NEAR(Reported(), value, 1e-9);
  }
  for (const auto& [notches, value] : {std::pair{2, 10.0}, {1, 0.0}, {-1, 10.0}, {-1, 9.5}}) {
    test::TurnWheel(slider_, notches);
    EXPECT_NEAR(Reported(), value, 1e-9);
  }
}

TEST_F(Hslider, LockedItFollowsOnlyTheHostEvenBeyondItsLimits) {
  slider_.SetStatus(false);
  slider_.SetValue(50);
  test::DragTo(slider_, {100, 60});
  test::TurnWheel(slider_, 1);
  slider_.grab();
  EXPECT_EQ(slider_.Value(), 50);
  EXPECT_EQ(changes_.size(), 1);
  slider_.SetMaxValue(20);
  EXPECT_EQ(Reported(), 20);
}

TEST_F(Hslider, EqualLimitsLeaveOneValue) {
  slider_.SetMinValue(10);
  test::DragTo(slider_, {100, 60});
  test::TurnWheel(slider_, 1);
  EXPECT_EQ(slider_.Value(), 10);
}

}  // namespace
}  // namespace qelora::activex
