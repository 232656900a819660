#include <QAbstractSpinBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSignalSpy>
#include <QSpinBox>
#include <cmath>

#include "activex/common/number_entry.h"
#include "activex/glchart/tests/chart_fixture.h"
#include "activex/lampctl/lampctl_ctrl.h"
#include "support/input.h"
#include "support/wait.h"

namespace qelora::glchart {
namespace {

/// Shows X from 400 to 600 of 1000 points and Y from 0 to 60, with the cursor in the middle.
class GlchartInput : public Glchart {
 protected:
  void SetUp() override {
    Load(1000, [](int i) { return i % 2 ? 10 : 20; });
    ResetWindow();
    Show();
  }

  void ResetWindow() {
    chart_.SetMathdx(200);
    chart_.SetMathlx(400);
    chart_.SetMathdx(200);
    SetYWindow(0, 60);
    chart_.SetPx(500);
  }

  QPoint OnYScale(int quarter) { return {5, Plot().top() + Plot().height() * quarter / 4 + 5}; }
  QPoint OnXScale(int quarter) { return {Plot().left() + Plot().width() * quarter / 4 + 5, Plot().bottom() + 5}; }
  void Click(QPoint position) { QTest::mouseClick(&chart_, Qt::LeftButton, {}, position); }
};

TEST_F(GlchartInput, ClicksAndTheWheelOnTheScalesMoveTheWindow) {
  const struct {
    QPoint position;
    int notches;  // 0 is a click
    double x_start, x_span, y_start, y_span;
  } cases[] = {
      {OnYScale(0), 0, 400, 200, 10, 60},  {OnYScale(1), 0, 400, 200, 6, 48},     {OnYScale(2), 0, 400, 200, -7.5, 75},
      {OnYScale(3), 0, 400, 200, -10, 60}, {OnYScale(4), 0, 400, 200, 9, 12},     {OnXScale(0), 0, 366.7, 200, 0, 60},
      {OnXScale(1), 0, 375, 250, 0, 60},   {OnXScale(2), 0, 420, 160, 0, 60},     {OnXScale(3), 0, 433.3, 200, 0, 60},
      {OnYScale(3), 1, 400, 200, 0.6, 60}, {OnYScale(2), 1, 400, 200, 0.6, 58.8}, {OnXScale(0), -1, 398, 200, 0, 60},
      {OnXScale(1), 1, 402, 196, 0, 60}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    ResetWindow();
    c.notches ? test::SpinWheel(chart_, c.notches, c.position) : Click(c.position);
    EXPECT_NEAR(chart_.Mathlx(), c.x_start, 0.1);
    EXPECT_NEAR(chart_.Mathdx(), c.x_span, 1e-9);
    EXPECT_NEAR(chart_.Mathly(), c.y_start, 1e-9);
    EXPECT_NEAR(chart_.Mathdy(), c.y_span, 1e-9);
  }
}

TEST_F(GlchartInput, ADragOfTheCursorThatEndsOnAScaleLeavesTheWindow) {
  for (const QPoint end : {OnYScale(0), OnYScale(4), OnXScale(3)}) test::DragTo(chart_, end);
  EXPECT_EQ(std::pair(chart_.Mathlx(), chart_.Mathdx()), std::pair(400.0, 200.0));
  EXPECT_EQ(std::pair(chart_.Mathly(), chart_.Mathdy()), std::pair(0.0, 60.0));
}

TEST_F(GlchartInput, LimitsHoldTheYWindow) {
  chart_.SetUporNis(0);
  chart_.SetUporVerh(10);
  chart_.SetUporDelta(9);
  chart_.SetMakeUpor(1);
  Click(OnYScale(0));
  EXPECT_EQ(std::pair(chart_.Mathly(), chart_.Mathdy()), std::pair(0.0, 10.0));
  Click(OnYScale(1));
  Click(OnYScale(1));
  EXPECT_NEAR(chart_.Mathly(), 1, 1e-12);
  EXPECT_EQ(chart_.Mathdy(), 9);
}

TEST_F(GlchartInput, TheCursorStepsAndFollowsTheHeldButton) {
  QSignalSpy stepped(&chart_, &CGlchartCtrl::MouseWheel);
  QTest::keyClick(&chart_, Qt::Key_D);
  test::SpinWheel(chart_, 2, InPlot(0.1, 0.5));
  QTest::keyClick(&chart_, Qt::Key_A);
  EXPECT_EQ(chart_.Px(), 502);
  EXPECT_EQ(stepped.count(), 3);

  QTest::mousePress(&chart_, Qt::LeftButton, {}, InPlot(0.26, 0.5));
  EXPECT_EQ(chart_.Px(), 492);
  EXPECT_TRUE(test::WaitFor([&] { return chart_.Px() == 452; }));
  test::MoveMouse(chart_, InPlot(0.3, 0.5), Qt::LeftButton);
  EXPECT_TRUE(test::WaitFor([&] { return chart_.Px() == 460; }));
  QTest::mouseRelease(&chart_, Qt::LeftButton, {}, InPlot(0.3, 0.5));
}

TEST_F(GlchartInput, AmongDensePointsTheCursorStillMovesByAPixel) {
  Load(100000, [](int) { return 1; });
  const int before = Block().CursorX;
  Click({before + 2, 100});
  EXPECT_EQ(Block().CursorX, before + 1);
}

TEST_F(GlchartInput, CtrlWheelZoomsItsOwnChartInTwentySteps) {
  QSignalSpy turned(&chart_, &CGlchartCtrl::MouseWheel);
  test::SpinWheel(chart_, 1, InPlot(0.5, 0.5), Qt::ControlModifier);
  CGlchartCtrl other;
  test::SpinWheel(other, -1, {}, Qt::ControlModifier);
  const auto zoomed = [&] { return std::abs(chart_.Mathdx() - 200 * std::pow(0.98, 20)) < 1e-9; };
  EXPECT_TRUE(test::WaitFor(zoomed));
  test::RunEventsFor(std::chrono::milliseconds(60));
  EXPECT_TRUE(zoomed());
  EXPECT_EQ(turned.count(), 0);

  const double before = chart_.Mathdx();
  test::SpinWheel(chart_, 1, InPlot(0.5, 0.5), Qt::ControlModifier);
  test::RunEventsFor(std::chrono::milliseconds(60));
  test::SpinWheel(chart_, -1, InPlot(0.5, 0.5), Qt::ControlModifier);
  test::RunEventsFor(std::chrono::milliseconds(600));
  EXPECT_NEAR(chart_.Mathdx(), before, 1e-9) << "a notch back undoes one that is still running";
}

TEST_F(GlchartInput, AClickOnAMarkerTogglesItsBalloonAndLeavesTheCursor) {
  EXPECT_FALSE(chart_.AddToolTip("A", -1));
  EXPECT_TRUE(chart_.AddToolTip("A", 450));
  const QImage closed = Picture();
  const QPoint marker(InPlot(0.25, 0).x(), 25);
  Click(marker);
  const QImage open = Picture();
  EXPECT_NE(open, closed);
  EXPECT_EQ(chart_.Px(), 500);
  chart_.AddToolTip("B", 450);
  EXPECT_NE(Picture(), open);
  Click(marker);
  EXPECT_EQ(Picture(), closed);
  chart_.RemooveAllToolTips();
  EXPECT_NE(Picture(), closed);
}

TEST_F(GlchartInput, ThePointerIsAHandOnlyOverAMarker) {
  chart_.AddToolTip("A", 450);
  const int x = InPlot(0.25, 0).x();
  test::MoveMouse(chart_, QPoint(x, 25));
  EXPECT_EQ(chart_.cursor().shape(), Qt::PointingHandCursor);
  test::MoveMouse(chart_, QPoint(x, 2));
  EXPECT_EQ(chart_.cursor().shape(), Qt::ArrowCursor);
}

TEST(GlchartKeys, WorkUnderThePointerUnlessSomethingIsBeingTyped) {
  QWidget window;
  CGlchartCtrl chart(&window);
  const struct {
    QWidget* owner;
    bool is_entry;
  } cases[] = {{new QLineEdit(&window), true},
               {new QAbstractSpinBox(&window), true},
               {new QPlainTextEdit(&window), true},
               {new activex::CLampctlCtrl(&window), true},
               {new QPushButton(&window), false}};
  window.show();
  ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
  for (const auto& [owner, is_entry] : cases) {
    owner->setFocus();
    QTest::mouseClick(owner, Qt::LeftButton);
    test::MoveMouse(chart, {5, 5});
    EXPECT_EQ(owner->hasFocus(), is_entry) << owner->metaObject()->className();
  }
  EXPECT_TRUE(chart.hasFocus());

  for (const auto& [owner, _] : cases) {
    owner->setFocus();
    QTest::keyClick(owner, Qt::Key_Return);
    QTest::keyClick(owner, Qt::Key_Control);
    test::MoveMouse(chart, {6, 6});
    EXPECT_EQ(owner->hasFocus(), qobject_cast<QPlainTextEdit*>(owner) != nullptr) << "Enter has ended the entry";
  }
}

TEST(GlchartKeys, OfThePointerThatRestsOverTheChartDoNotGoIntoANumberAfterEnter) {
  QWidget window;
  CGlchartCtrl chart(&window);
  QLineEdit text(&window);
  QSpinBox spin_box(&window);
  QLineEdit number(&window);
  activex::RestrictToNumber(&number);
  window.show();
  ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
  chart.setAttribute(Qt::WA_UnderMouse);

  number.setFocus();
  QTest::keyClicks(&number, "2");
  QTest::keyClick(&number, Qt::Key_Return);
  QTest::keyClicks(&number, "5");
  EXPECT_EQ(number.text(), "25") << "What follows Enter is typed there as before";
  QTest::keyClick(&number, Qt::Key_Return);
  QTest::keyClick(&number, Qt::Key_D);
  EXPECT_EQ(number.text(), "25");
  EXPECT_TRUE(chart.hasFocus());

  spin_box.setFocus();
  QTest::keyClick(&spin_box, Qt::Key_Return);
  QTest::keyClick(&spin_box, Qt::Key_D);
  EXPECT_TRUE(chart.hasFocus());

  text.setFocus();
  QTest::keyClick(&text, Qt::Key_Return);
  QTest::keyClick(&text, Qt::Key_D);
  EXPECT_EQ(text.text(), "d");
}

TEST(GlchartKeys, WorkAfterEnterAndAVisitToAnotherWindow) {
  QWidget window;
  CGlchartCtrl chart(&window);
  QLineEdit number(&window);
  QWidget other;
  window.show();
  ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
  number.setFocus();
  QTest::keyClick(&number, Qt::Key_Return);
  other.show();
  other.activateWindow();
  ASSERT_TRUE(QTest::qWaitForWindowActive(&other));
  window.activateWindow();
  ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
  ASSERT_TRUE(number.hasFocus());
  test::MoveMouse(chart, {5, 5});
  EXPECT_TRUE(chart.hasFocus());

  QTest::mouseClick(&number, Qt::LeftButton);
  test::MoveMouse(chart, {6, 6});
  EXPECT_TRUE(number.hasFocus());
}

}  // namespace
}  // namespace qelora::glchart
