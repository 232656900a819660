#include "frame/emergency_key_guard.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QPushButton>
#include <QWindow>

#include "platform/keys/urgent_key.h"
#include "support/wait.h"

namespace qelora::frame {
namespace {

constexpr Qt::KeyboardModifiers kControl = Qt::ControlModifier;

/// A program whose button has the focus.
class EmergencyKeyGuardTest : public testing::Test {
 protected:
  EmergencyKeyGuardTest() {
    qApp->installEventFilter(&guard_);
    QObject::connect(&button_, &QPushButton::clicked, [this] { ++clicks_; });
    button_.show();
    button_.activateWindow();
    button_.setFocus();
    EXPECT_TRUE(test::WaitFor([&] { return button_.hasFocus(); }));
  }

  void Press(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) { Send(QEvent::KeyPress, key, modifiers); }
  void Repeat(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) { Send(QEvent::KeyPress, key, modifiers, true); }
  void Release(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) { Send(QEvent::KeyRelease, key, modifiers); }

  EmergencyKeyGuard guard_;
  QPushButton button_;
  int clicks_ = 0;
  quint64 now_ms_ = 1000;

 private:
  void Send(QEvent::Type type, Qt::Key key, Qt::KeyboardModifiers modifiers, bool is_repeat = false) {
    QKeyEvent event(type, key, modifiers, {}, is_repeat);
    event.setTimestamp(now_ms_);
    QApplication::sendEvent(button_.windowHandle(), &event);
  }
};

TEST_F(EmergencyKeyGuardTest, CtrlSpacePressesNoButtonButSpaceDoes) {
  Press(Qt::Key_Space, kControl);
  Release(Qt::Key_Space, kControl);
  Press(Qt::Key_Space, kControl);
  Release(Qt::Key_Space);  // Ctrl was let go first.
  EXPECT_EQ(clicks_, 0);
  Press(Qt::Key_Space);
  Press(Qt::Key_Control);
  Release(Qt::Key_Space, kControl);
  EXPECT_EQ(clicks_, 0) << "one blow, space first";
  EXPECT_FALSE(button_.isDown());

  Press(Qt::Key_Space);
  Release(Qt::Key_Space);
  EXPECT_EQ(clicks_, 1);
  Press(Qt::Key_Space);
  now_ms_ += 70;
  Press(Qt::Key_Control);
  Release(Qt::Key_Space, kControl);
  EXPECT_EQ(clicks_, 2) << "quick typing";
}

TEST_F(EmergencyKeyGuardTest, ARepeatIsNoPress) {
  struct SpaceCounter : QObject {
    bool eventFilter(QObject*, QEvent* event) override {
      seen += event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Space;
      return false;
    }
    int seen = 0;
  } presses;
  button_.installEventFilter(&presses);

  Press(Qt::Key_Space, kControl);
  Repeat(Qt::Key_Space, kControl);
  Repeat(Qt::Key_Space);  // Ctrl was let go first.
  Release(Qt::Key_Space);
  EXPECT_EQ(presses.seen, 0);

  Press(Qt::Key_Space);
  Repeat(Qt::Key_Space);
  EXPECT_EQ(presses.seen, 2);
  Repeat(Qt::Key_Space, kControl);
  EXPECT_EQ(presses.seen, 2);
  Release(Qt::Key_Space);
  EXPECT_FALSE(button_.isDown());
}

TEST_F(EmergencyKeyGuardTest, TheKeyStillActsFromThisProgramsWindowsInEitherOrderWhateverElseIsDown) {
  int acts = 0;
  const platform::UrgentKey key(
      &button_, Qt::CTRL | Qt::Key_Space, [&] { ++acts; }, [] {});
  for (const Qt::KeyboardModifiers others : {Qt::NoModifier, Qt::ShiftModifier, Qt::AltModifier}) {
    Press(Qt::Key_Space, kControl | others);
    Repeat(Qt::Key_Space, kControl | others);
    Release(Qt::Key_Space, kControl | others);
  }
  EXPECT_EQ(acts, 3);
  Press(Qt::Key_Space);
  Press(Qt::Key_Control);
  EXPECT_EQ(acts, 4);
  Release(Qt::Key_Control, kControl);
  now_ms_ += 300;
  Press(Qt::Key_Control);
  EXPECT_EQ(acts, 4);
  EXPECT_TRUE(test::WaitFor([&] { return acts == 5; }));
}

TEST_F(EmergencyKeyGuardTest, AKeyThatWasLetGoInAnotherProgramsWindowIsNoLongerDown) {
  int acts = 0;
  const platform::UrgentKey key(
      &button_, Qt::CTRL | Qt::Key_Space, [&] { ++acts; }, [] {});
  Press(Qt::Key_Space);
  emit qApp->applicationStateChanged(Qt::ApplicationInactive);
  now_ms_ += 300;
  Press(Qt::Key_Control);
  test::RunEventsFor(std::chrono::milliseconds(300));
  EXPECT_EQ(acts, 0);
}

}  // namespace
}  // namespace qelora::frame
