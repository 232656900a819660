#include <gtest/gtest.h>

#include <QSignalSpy>
#include <QTest>
#include <cmath>

#include "activex/colorbar/colorbar_ctrl.h"
#include "support/input.h"
#include "support/picture.h"

namespace qelora::colorbar {
namespace {

/// A scale 400 pixels high, from row 2 to row 401.
class Colorbar : public testing::Test {
 protected:
  Colorbar() {
    bar.resize(90, 405);
    bar.SetClrFon(0xFFFFFF);
    bar.SetClrGrd(0x0000FF);
  }

  static QPoint Fifth(int from_top) { return {20, 42 + 80 * from_top}; }
  void Click(int fifth, Qt::MouseButton button = Qt::LeftButton) { QTest::mouseClick(&bar, button, {}, Fifth(fifth)); }
  QRgb ColorAt(double level) { return bar.grab().toImage().pixel(15, 402 - std::lround(400 * level)); }

  int CountTicks() {
    const QImage picture = bar.grab().toImage();
    int ticks = 0;
    for (int y = 2; y < 402; ++y) ticks += test::IsRed(picture.pixel(42, y)) && !test::IsRed(picture.pixel(42, y - 1));
    return ticks;
  }

  CColorbarCtrl bar;
};

TEST_F(Colorbar, ShowsTheRampFromBottomToTop) {
  EXPECT_EQ(ColorAt(0.1), qRgb(0, 0, 180));
  EXPECT_EQ(ColorAt(0.5), qRgb(0, 255, 180));
  EXPECT_EQ(ColorAt(0.9), qRgb(255, 180, 0));
  bar.SetBlack(1);
  EXPECT_EQ(ColorAt(1), qRgb(0, 0, 0));
  EXPECT_EQ(ColorAt(0.0025), qRgb(254, 254, 254));
}

TEST_F(Colorbar, HasTicksFarFromZeroAndNoneForASenselessSpan) {
  EXPECT_EQ(CountTicks(), 11);
  bar.SetMathly(1e12);
  EXPECT_EQ(CountTicks(), 11);
  for (const double span : {0.0, -5.0, double{NAN}, double{INFINITY}}) {
    bar.SetMathdy(span);
    EXPECT_EQ(CountTicks(), 0) << span;
  }
}

TEST_F(Colorbar, ClicksShiftAndZoomTheRange) {
  const struct {
    int fifth;
    double bottom, span;
  } clicks[] = {{0, 20, 120}, {1, 32, 96}, {2, 20, 120}, {3, 0, 120}};
  bar.SetMathdy(120);
  for (const auto& [fifth, bottom, span] : clicks) {
    Click(fifth);
    EXPECT_NEAR(bar.Mathly(), bottom, 1e-9) << fifth;
    EXPECT_NEAR(bar.Mathdy(), span, 1e-9) << fifth;
  }
}

TEST_F(Colorbar, TheLowestFifthAsksTheHostForAnAutomaticRange) {
  QList<int> asked;
  QObject::connect(&bar, &CColorbarCtrl::MouseUp, [&] { asked << bar.AutoColor(); });
  Click(4);
  EXPECT_EQ(bar.Mathly(), 0);
  EXPECT_EQ(bar.Mathdy(), 100);
  Click(4, Qt::RightButton);
  Click(4);
  Click(0);
  EXPECT_EQ(asked, QList<int>({1, 0, 1, 0}));
}

TEST_F(Colorbar, TheWheelTakesFineStepsAndTellsTheHost) {
  QSignalSpy turned(&bar, &CColorbarCtrl::MouseWheel);
  test::SpinWheel(bar, 1, Fifth(0));
  EXPECT_DOUBLE_EQ(bar.Mathly(), 1);
  test::SpinWheel(bar, 1, Fifth(2));
  test::SpinWheel(bar, 1, Fifth(4));
  EXPECT_DOUBLE_EQ(bar.Mathly(), 2);
  EXPECT_DOUBLE_EQ(bar.Mathdy(), 98);
  EXPECT_EQ(turned.size(), 3);
}

TEST_F(Colorbar, StoredPropertiesRestoreThePicture) {
  bar.SetMathly(-40);
  bar.SetBlack(1);
  CColorbarCtrl copy;
  copy.resize(bar.size());
  copy.LoadProperties(bar.SaveProperties());
  EXPECT_TRUE(copy.grab().toImage() == bar.grab().toImage());
}

}  // namespace
}  // namespace qelora::colorbar
