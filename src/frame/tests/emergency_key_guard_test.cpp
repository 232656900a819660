#include "frame/emergency_key_guard.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QPushButton>
#include <QTest>

namespace qelora::frame {
namespace {

TEST(EmergencyKeyGuard, CtrlSpacePressesNoButtonButSpaceDoes) {
  EmergencyKeyGuard guard;
  qApp->installEventFilter(&guard);
  QPushButton button;
  int clicks = 0;
  QObject::connect(&button, &QPushButton::clicked, [&] { ++clicks; });

  QTest::keyClick(&button, Qt::Key_Space, Qt::ControlModifier);
  QTest::keyPress(&button, Qt::Key_Space, Qt::ControlModifier);
  QTest::keyRelease(&button, Qt::Key_Space);  // Ctrl was let go first.
  EXPECT_EQ(clicks, 0);
  QTest::keyClick(&button, Qt::Key_Space);
  EXPECT_EQ(clicks, 1);
}

}  // namespace
}  // namespace qelora::frame
