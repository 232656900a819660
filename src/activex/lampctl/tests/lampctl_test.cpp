#include <gtest/gtest.h>

#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QSignalSpy>
#include <functional>
#include <limits>
#include <set>

#include "activex/lampctl/lampctl_ctrl.h"
#include "support/input.h"
#include "support/wait.h"

namespace qelora::activex {
namespace {

std::string Shown(const DigitRow& row) {
  std::string text = row.IsNegative() ? "-" : "";
  for (int position = 0; position < row.Positions(); ++position) {
    if (position == row.Positions() - row.Decimals()) text += '.';
    text += std::to_string(row.Digit(position));
  }
  return text;
}

TEST(DigitRow, RoundsUpFromSevenTenthsAndStaysWithinLimitsAndPositions) {
  const struct {
    int positions, decimals;
    float min, max, value;
    const char* shown;
  } cases[] = {
      {3, 0, 0, 999, 123.6f, "123"},
      {3, 0, 0, 999, 123.7f, "124"},
      {3, 0, -999, 0, -123.7f, "-124"},
      {4, 3, -1, 1, -0.0004f, "0.000"},
      {4, 0, 0, 99999, 12345, "9999"},
      {4, 1, -1e6, 0, -12345, "-999.9"},
      {8, 3, -9999.999f, 9999.999f, std::numeric_limits<float>::infinity(), "09999.999"},
      {3, 0, 0, 99.8f, 99.8f, "099"},
      {2, 1, 0.25f, 9, 0, "0.3"},
      {2, 0, 7, 3, 5, "07"},
      {2, 5, 0, 9, 1.5f, "1.5"},
      {0, 0, 0, 9, std::numeric_limits<float>::quiet_NaN(), "1"},
  };
  for (const auto& [positions, decimals, min, max, value, shown] : cases) {
    DigitRow row;
    row.SetFormat(positions, decimals);
    row.SetLimits(min, max);
    row.SetValue(value);
    EXPECT_EQ(Shown(row), shown);
    EXPECT_EQ(row.Value(), std::stof(shown));
  }
}

class Lampctl : public testing::Test {
 protected:
  Lampctl() { lamp_.resize(240, 40); }

  QPoint Digit(int position) const { return lamp_.DigitRect(position).center().toPoint(); }

  void Enter(const QString& text, Qt::Key closing_key) {
    QTest::mouseDClick(&lamp_, Qt::LeftButton);
    ASSERT_TRUE(QApplication::activePopupWidget());
    auto* edit = QApplication::activePopupWidget()->findChild<QLineEdit*>();
    EXPECT_EQ(edit->selectedText().toFloat(), lamp_.Value());
    QTest::keyClicks(edit, text);
    QTest::keyPress(edit, closing_key);
    EXPECT_FALSE(QApplication::activePopupWidget());
  }

  CLampctlCtrl lamp_;
  QSignalSpy changes_{&lamp_, &CLampctlCtrl::Modify};
};

TEST_F(Lampctl, TypedDigitsCountOnceWhenTheEntryEnds) {
  lamp_.SetFormat(4, 2);
  lamp_.SetLimits(-32, 32);
  lamp_.show();
  QApplication::setActiveWindow(&lamp_);
  const auto type = [&](const QString& digits) {
    lamp_.SetValue(-10);
    changes_.clear();
    lamp_.setFocus();
    QTest::mouseClick(&lamp_, Qt::LeftButton, {}, Digit(0));
    QTest::keyClicks(&lamp_, digits);
    EXPECT_EQ(lamp_.Value(), -10);
    EXPECT_EQ(changes_.size(), 0);
  };
  const std::function<void()> ends[] = {[&] { QTest::keyClick(&lamp_, Qt::Key_Return); }, [&] { lamp_.clearFocus(); },
                                        [&] { EXPECT_TRUE(test::WaitFor([&] { return !changes_.empty(); })); }};
  for (const auto& end : ends) {
    type("09");
    end();
    EXPECT_EQ(lamp_.Value(), -9) << "also on the way through 0 the sign stays";
    ASSERT_GE(changes_.size(), 1);
    for (const auto& change : changes_) EXPECT_EQ(change[0].toFloat(), -9);
  }
  type("9999");
  lamp_.clearFocus();
  EXPECT_EQ(lamp_.Value(), -32);
  type("1");
  lamp_.EnaWindow(0);
  lamp_.clearFocus();
  EXPECT_EQ(lamp_.Value(), -10) << "the host locked the field meanwhile";
}

TEST_F(Lampctl, TypingMovesRightAndBackspaceClearsLeftwards) {
  lamp_.SetFormat(4, 2);
  lamp_.SetLimits(-32, 0);
  QTest::mouseClick(&lamp_, Qt::LeftButton, {}, Digit(0));
  QTest::keyClicks(&lamp_, "12345");
  QTest::keyClick(&lamp_, Qt::Key_Backspace);
  QTest::keyClick(&lamp_, Qt::Key_Backspace);
  QTest::keyClick(&lamp_, Qt::Key_Return);
  EXPECT_EQ(lamp_.Value(), -12);
}

TEST_F(Lampctl, WheelTurnsTheDigitUnderItAndSnapsToTheStep) {
  const struct {
    float step, from;
    int position, notches;
    float to;
  } cases[] = {{0, 1.002f, 5, 1, 1.102f},      {0, 1.002f, 4, -3, -1.998f},  {0, 1, 0, 1, 9999.999f},
               {0.005f, 1.002f, 7, 1, 1.005f}, {0.005f, 1.002f, 5, 1, 1.1f}, {0.1f, 0, 7, 30, 3},
               {0.1f, 0, 7, -30, -3}};
  for (const auto& [step, from, position, notches, to] : cases) {
    lamp_.StepUpDown(step);
    lamp_.SetValue(from);
    changes_.clear();
    test::TurnWheel(lamp_, notches, Digit(position));
    ASSERT_EQ(changes_.size(), std::abs(notches));
    EXPECT_EQ(changes_.last()[0].toFloat(), to);
  }
}

TEST_F(Lampctl, EntryBoxTakesAClampedNumberOnEnterOnly) {
  lamp_.show();
  lamp_.SetMax(100);
  Enter("12,5", Qt::Key_Return);
  EXPECT_EQ(lamp_.Value(), 12.5);
  Enter("7", Qt::Key_Escape);
  Enter("abc", Qt::Key_Return);
  EXPECT_EQ(lamp_.Value(), 12.5);
  Enter("1e9", Qt::Key_Return);
  ASSERT_EQ(changes_.size(), 3);
  EXPECT_EQ(changes_.last()[0].toFloat(), 100);
  lamp_.SetLimits(-60, 0);
  for (const char* text : {"9", "-9"}) {
    lamp_.SetValue(-6);
    Enter(text, Qt::Key_Return);
    EXPECT_EQ(lamp_.Value(), -9) << text;
  }
}

TEST_F(Lampctl, AClickOutsideTheEntryBoxTakesWhatIsTypedAndPressesNothingYet) {
  QPushButton start("Старт");
  QSignalSpy clicks(&start, &QPushButton::clicked);
  lamp_.show();
  start.show();
  start.move(500, 400);
  const auto click_start = [&] {
    QTest::mouseClick(start.windowHandle(), Qt::LeftButton, {}, start.rect().center());
    QTest::qWait(0);
  };
  QTest::mouseDClick(&lamp_, Qt::LeftButton);
  QTest::keyClicks(QApplication::activePopupWidget()->findChild<QLineEdit*>(), "7");
  click_start();
  EXPECT_FALSE(QApplication::activePopupWidget());
  EXPECT_EQ(lamp_.Value(), 7);
  EXPECT_EQ(clicks.size(), 0);
  click_start();
  EXPECT_EQ(clicks.size(), 1);
}

TEST_F(Lampctl, TheEntryBoxStaysOnTheScreen) {
  const QRect room = lamp_.screen()->availableGeometry();
  lamp_.show();
  lamp_.move(room.bottomRight() - QPoint(100, 20));
  QTest::mouseDClick(&lamp_, Qt::LeftButton, {}, {90, 15});
  const QWidget* const box = QApplication::activePopupWidget();
  ASSERT_TRUE(box);
  EXPECT_EQ(room.united(box->geometry()), room);
}

TEST_F(Lampctl, FiresNothingBesideTheDigitsOrWhenSwitchedOff) {
  QTest::mouseClick(&lamp_, Qt::LeftButton, {}, Digit(4));
  test::TurnWheel(lamp_, 1, {2, 20});
  QTest::keyClicks(&lamp_, "5");
  QTest::mouseClick(&lamp_, Qt::LeftButton, {}, Digit(4));
  lamp_.EnaWindow(-1);
  QTest::keyClicks(&lamp_, "5");
  test::TurnWheel(lamp_, 1, Digit(4));
  QTest::mouseDClick(&lamp_, Qt::LeftButton);
  EXPECT_FALSE(QApplication::activePopupWidget());
  EXPECT_EQ(changes_.size(), 0);
  EXPECT_EQ(lamp_.Value(), 1);
}

TEST_F(Lampctl, ShowsTheHostsBackgroundAndEightBandsBehindTheChosenDigit) {
  lamp_.SetClrText(0x0000FF);
  QTest::mouseClick(&lamp_, Qt::LeftButton, {}, Digit(4));
  const QImage picture = lamp_.grab().toImage();
  EXPECT_EQ(picture.pixel(3, 3), qRgb(0, 0, 0));
  std::set<int> greys;
  for (int y = 2; y < picture.height() - 2; ++y) {
    for (int x = 2; x < picture.width() - 2; ++x) {
      if (const QRgb pixel = picture.pixel(x, y); qIsGray(pixel)) greys.insert(qRed(pixel));
    }
  }
  EXPECT_EQ(greys, (std::set{0, 51, 102, 153}));
}

}  // namespace
}  // namespace qelora::activex
