#include <gtest/gtest.h>

#include <QSignalSpy>

#include "activex/roundbutton/roundbutton_ctrl.h"
#include "support/input.h"
#include "support/wait.h"

namespace qelora::activex {
namespace {

TEST(Roundbutton, FiresOnlyForAClickThatStaysOnTheEnabledButton) {
  CRoundbuttonCtrl button;
  button.resize(26, 26);
  QSignalSpy presses(&button, &CRoundbuttonCtrl::Press);
  test::DragTo(button, {10, 10});
  EXPECT_EQ(presses.size(), 1);
  test::DragTo(button, {40, 10});
  QTest::mouseClick(&button, Qt::RightButton);
  button.setEnabled(false);
  QTest::mouseClick(&button, Qt::LeftButton);
  EXPECT_EQ(presses.size(), 1);
}

TEST(Roundbutton, FadesToTurquoiseUnderTheMouseAndStartsAnewAtEachEntry) {
  CRoundbuttonCtrl button;
  button.resize(60, 60);
  const auto tint = [&] {
    const QColor color = button.grab().toImage().pixelColor(30, 54);
    return color.blue() - color.red();
  };
  for (int entry = 0; entry < 2; ++entry) {
    test::MoveMouse(button, {30, 30});
    EXPECT_LT(tint(), 10);
    EXPECT_TRUE(test::WaitFor([&] { return tint() > 50; }));
    test::MoveMouse(button, {90, 30});
    EXPECT_EQ(tint(), 0);
  }
}

}  // namespace
}  // namespace qelora::activex
