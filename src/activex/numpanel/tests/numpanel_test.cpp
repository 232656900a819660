#include "activex/numpanel/numpanel_ctrl.h"

#include <gtest/gtest.h>

#include <QSignalSpy>
#include <QTest>

namespace qelora::activex {
namespace {

TEST(NumPanel, OnlyALeftClickThatEndsOnThePanelCounts) {
  CNumpanelCtrl panel;
  panel.resize(100, 40);
  QSignalSpy clicks(&panel, &CNumpanelCtrl::Click);
  QTest::mouseClick(&panel, Qt::RightButton);
  QTest::mousePress(&panel, Qt::LeftButton);
  QTest::mouseRelease(&panel, Qt::LeftButton, {}, {150, 20});
  EXPECT_EQ(clicks.size(), 0);
  QTest::mouseClick(&panel, Qt::LeftButton);
  EXPECT_EQ(clicks.size(), 1);
}

}  // namespace
}  // namespace qelora::activex
