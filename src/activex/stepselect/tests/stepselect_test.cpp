#include <gtest/gtest.h>

#include <QSignalSpy>

#include "activex/stepselect/stepselect_ctrl.h"
#include "support/input.h"

namespace qelora::activex {
namespace {

TEST(Stepselect, FollowsADragAroundItsCentre) {
  const struct {
    int numbers, marks;
    bool fix;
    QPoint offset;
    double value;
  } cases[] = {
      {1, 11, true, {0, -50}, 50},        {1, 11, true, {50, 0}, 80},         {2, 11, true, {50, 0}, 85},
      {1, 11, false, {50, 0}, 250.0 / 3}, {1, 3, false, {50, 0}, 87.5},       {1, 11, false, {-5, 50}, 0},
      {1, 11, false, {5, 50}, 100},       {0, 11, true, {-50, 5}, 200.0 / 7}, {0, 11, true, {5, 50}, 0},
  };
  for (const auto& [numbers, marks, fix, offset, value] : cases) {
    CstepselectCtrl selector;
    selector.resize(200, 160);
    selector.SetMark(marks);
    selector.SetNumbers(numbers);
    selector.SetFix(fix);
    QSignalSpy changes(&selector, &CstepselectCtrl::ModifyValue);
    test::DragTo(selector, QPoint(100, 80) + offset);
    test::DragTo(selector, QPoint(100, 80));
    ASSERT_EQ(changes.size(), 1);
    EXPECT_NEAR(changes[0][0].toDouble(), value, 1e-9);
  }
}

TEST(Stepselect, TheWheelStepsAndWrapsAround) {
  const struct {
    int numbers;
    bool fix;
    int notches;
    double value;
  } cases[] = {{1, true, 3, 30},   {1, true, -1, 100},       {1, true, 11, 0}, {2, true, 3, 15},
               {1, false, 27, 50}, {0, true, -2, 600.0 / 7}, {0, true, 8, 0}};
  for (const auto& [numbers, fix, notches, value] : cases) {
    CstepselectCtrl selector;
    selector.SetNumbers(numbers);
    selector.SetFix(fix);
    test::TurnWheel(selector, notches);
    EXPECT_NEAR(selector.Value(), value, 1e-9) << numbers << " " << notches;
  }
}

TEST(Stepselect, LockedOrWithEqualLimitsItKeepsItsValue) {
  CstepselectCtrl selector;
  selector.SetValue(150);
  selector.SetStatus(false);
  test::TurnWheel(selector, 1);
  test::DragTo(selector, {0, 0});
  EXPECT_EQ(selector.Value(), 100);
  selector.SetStatus(true);
  selector.SetMinValue(100);
  test::TurnWheel(selector, 1);
  EXPECT_EQ(selector.Value(), 100);
}

}  // namespace
}  // namespace qelora::activex
