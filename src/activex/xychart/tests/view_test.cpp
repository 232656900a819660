#include <limits>

#include "activex/chart/picture.h"
#include "activex/xychart/cursor.h"
#include "activex/xychart/data_file.h"
#include "activex/xychart/renderer.h"
#include "activex/xychart/tests/xychart_fixture.h"
#include "support/input.h"
#include "support/picture.h"

namespace qelora::xychart {
namespace {

using Floats = std::vector<float>;

QString Readout(const Model& model) {
  return ReadoutText(model, ReadCursor(model).value()).simplified();
}

TEST_F(Xychart, ASquareScaleKeepsACircleRoundThroughResizingAndZooming) {
  chart.SetTypeCoord(4);
  StreamHelix();
  chart.SetSquareScale(1);
  const QRect fitted = Curve();
  EXPECT_NEAR(fitted.height(), chart.model().plot.height() / 1.2, 3);
  EXPECT_NEAR(fitted.width(), fitted.height(), 2);

  chart.resize(500, 600);
  EXPECT_NEAR(Curve().width(), fitted.width(), 2);
  EXPECT_NEAR(Curve().height(), fitted.height(), 2);

  Click({5, 400});
  EXPECT_NEAR(Curve().width(), fitted.width() / 1.2, 2);
  EXPECT_NEAR(Curve().height(), fitted.height() / 1.2, 2);

  // Also when the axes have been given other ranges, or another plane's are shown.
  chart.SetMathDX(20);
  chart.SetTypeCoord(16);
  chart.AutoScale();
  chart.SetTypeCoord(4);
  EXPECT_NEAR(Curve().width(), Curve().height(), 2);

  chart.SetSquareScale(0);
  EXPECT_GT(Curve().height(), Curve().width() + 50);
}

TEST_F(Xychart, ASquareScaleSetBeforeTheLayoutStillFillsThePlot) {
  QWidget window;
  CXychartCtrl child(&window);
  child.SetTypeCoord(4);
  child.PutXYPoints(Floats{-1, 1}, Floats{-1, 1});
  child.SetSquareScale(1);
  child.resize(500, 200);
  child.grab();
  const QRect plot = child.model().plot;
  EXPECT_FLOAT_EQ(child.MathDY(), 2.4F);
  EXPECT_FLOAT_EQ(child.MathDX(), 2.4F * plot.width() / plot.height());
}

TEST_F(Xychart, UsesEveryPixelOfAFineScreen) {
  StreamHelix();
  chart.AutoScale();
  for (const int code : {1, 4, 8}) {
    chart.SetTypeCoord(code);
    const QImage coarse = Picture();
    QImage fine;
    chart::FitPicture(fine, chart.size(), 2);
    fine.fill(Qt::white);
    chart.model().plane().Is3D() ? DrawSpaceView(chart.model(), fine) : DrawFlatView(chart.model(), fine);
    test::ExpectFinerCurve(coarse, fine);
  }
}

TEST_F(Xychart, TheNearerPartOfACurveHidesTheFartherWhicheverIsOlder) {
  chart.SetTypeCoord(16);
  chart.SetClrGrfBeg(0xFF0000);
  chart.SetNumPoints(5);
  // A level stroke and then an upright one cross to the right of the box's centre. The older end is the red one.
  for (const float z : {20.0F, -20.0F}) {
    chart.PutXYZPoints(Floats{100, 400, 250, 250, 0}, Floats{250, 250, 400, 100, 0}, Floats{z, z, -z, -z, 0});
    const QImage picture = Picture();
    const QRgb crossing = picture.pixel(z > 0 ? QPoint(409, 139) : QPoint(410, 140));
    EXPECT_EQ(crossing, z > 0 ? picture.pixel(390, 139) : picture.pixel(410, 160)) << z;
    EXPECT_EQ(qRed(crossing) > qBlue(crossing), z > 0);
    EXPECT_EQ(qGreen(crossing), 0);
  }
}

TEST_F(Xychart, EveryPlaneDrawsItsOwnPicture) {
  StreamHelix();
  chart.AutoScale();
  QList<QImage> seen;
  for (const int code : {1, 2, 3, 4, 5, 6, 8, 9, 10, 16}) {
    chart.SetTypeCoord(code);
    const QImage picture = Picture();
    const QRect curve = test::RedBounds(picture);
    EXPECT_GT(std::min(curve.width(), curve.height()), 150) << code;
    EXPECT_FALSE(seen.contains(picture)) << code;
    seen << picture;
  }
}

TEST_F(Xychart, TheBoxHasXToTheRightAndYUpEachOnItsOwnScale) {
  chart.SetTypeCoord(16);
  chart.SetNumPoints(3);
  chart.SetMathLY(-1);
  chart.SetMathDY(2);
  chart.PutXYZPoints(Floats{0, 500, -500}, Floats{0, 0.5, -1}, Floats{0});
  // From 4 away, a unit is 200 / tan(22.5 degrees) / 4 = 120.7 pixels. The newest point is not drawn.
  // At the centre, (350, 200), the curve starts behind the axis that points at the eye.
  EXPECT_EQ(Curve(), QRect(QPoint(352, 139), QPoint(470, 199)));
}

TEST_F(Xychart, DraggingTurnsTheBoxAndADoubleClickPutsItBack) {
  StreamHelix();
  chart.SetTypeCoord(8);
  const QImage before = Picture();
  QTest::mousePress(&chart, Qt::LeftButton, {}, {300, 200});
  for (int x = 295; x >= 230; x -= 5) test::MoveMouse(chart, QPoint(x, 200), Qt::LeftButton);
  test::MoveMouse(chart, QPoint(230, 270), Qt::LeftButton);
  QTest::mouseRelease(&chart, Qt::LeftButton, {}, {230, 270});
  test::SpinWheel(chart, 2, QPoint(300, 200));
  const Camera& camera = chart.model().camera;
  EXPECT_NEAR(camera.about_y_deg, 10, 1e-9);
  EXPECT_NEAR(camera.about_x_deg, 350, 1e-9);
  EXPECT_NEAR(camera.distance, 4.1, 1e-9);
  EXPECT_FALSE(Picture() == before);
  QTest::mouseDClick(&chart, Qt::LeftButton, {}, {300, 200});
  EXPECT_TRUE(Picture() == before);
}

TEST_F(Xychart, ACurveBreaksOffOutsideThePlotAndAnUnseenOneMarksItsEdge) {
  chart.SetNumPoints(5);
  chart.SetLeftRight(true);
  chart.SetMathDZ(5);
  chart.PutXPoints(Floats{100, 100, 900, 100, 100});
  Click({370, 300});  // The cursor goes into the gap.
  const QImage broken = Picture();
  const QRect plot = chart.model().plot;
  EXPECT_EQ(test::RedBounds(broken).height(), 1);
  EXPECT_NEAR(test::RedBounds(broken).width(), 0.8 * plot.width(), 3);
  EXPECT_TRUE(test::RedBounds(broken, {plot.center().x() - 100, 0, 200, 400}).isNull());

  constexpr float kGap = std::numeric_limits<float>::quiet_NaN();
  for (const auto& [value, row] : {std::pair(900.0F, plot.top() + 1), {-900.0F, plot.bottom()}}) {
    chart.PutXPoints(Floats{kGap, value, value, value, kGap});
    EXPECT_EQ(Curve().top(), row);
    EXPECT_EQ(Curve().height(), 1);
  }
  chart.PutXPoints(Floats{kGap, kGap, kGap, kGap, kGap});
  EXPECT_TRUE(Curve().isNull()) << "nothing was measured";
  chart.PutXPoints(Floats{INFINITY, -INFINITY, INFINITY, -INFINITY, INFINITY});
  EXPECT_TRUE(Curve().isNull()) << "nor was this";
  EXPECT_TRUE(Readout(chart.model()).endsWith(" NaN"));
}

TEST_F(Xychart, TheCursorReadsThePointUnderIt) {
  chart.SetNumPoints(4);
  chart.SetLeftRight(false);
  chart.SetMathLZ(-4);
  chart.SetMathDZ(4);
  chart.FormatX("%s X %.0f");
  chart.PutXYPoints(Floats{-400, -100, 100, 400}, Floats{400, -300, 0, 0});
  Click({300, 300});
  EXPECT_EQ(Readout(chart.model()), "T= -2.00 %s X -100");
  test::SpinWheel(chart, 2, QPoint(300, 300));
  EXPECT_EQ(Readout(chart.model()), "T= 0.00 %s X 400");

  chart.SetTypeCoord(4);
  Click({300, 300});
  EXPECT_EQ(Readout(chart.model()), "T= -2.00 %s X -100 Y=-300.00");
  test::SpinWheel(chart, 5, QPoint(300, 300));
  EXPECT_EQ(Readout(chart.model()), "T= -3.00 %s X -400 Y= 400.00");
}

TEST_F(Xychart, ReadOutsAndTheCopiedTableGiveEachPointItsTimeAtAnyZoom) {
  constexpr int kPlaces = 50;
  constexpr float kStep = 0.5;
  chart.FormatT("T=%.1f");
  chart.FormatX("X=%.1f");
  chart.FormatY("");
  for (const bool left_right : {false, true}) {
    chart.SetNumPoints(kPlaces);
    chart.SetLeftRight(left_right);
    chart.SetUporZNis(100);
    chart.SetUporZVerh(100 + kPlaces * kStep);
    // Each point's X is its own time.
    Floats times(kPlaces);
    for (int i = 0; i < kPlaces; ++i) times[i] = 100 + (left_right ? i : i + 1) * kStep;
    chart.PutXYPoints(times, Floats{0});
    for (const int code : {1, 4}) {
      chart.SetTypeCoord(code);
      for (const float span : {25.0F, 7.0F, 0.3F}) {
        chart.SetMathLZ(105 - 5 * (span == 25));
        chart.SetMathDZ(span);
        chart.SetMathLX(105);
        chart.SetMathDX(span);
        for (int x = 80; x < 690; x += 61) {
          Click({x, 200});
          const QStringList texts = Readout(chart.model()).split(' ');
          EXPECT_EQ(texts[0].mid(2), texts[1].mid(2)) << code << " " << span << " " << x;
        }
      }
    }
    const QStringList rows = ClipboardText(chart.model()).split('\n', Qt::SkipEmptyParts).mid(1);
    ASSERT_EQ(rows.size(), kPlaces);
    for (int i = 0; i < kPlaces; ++i) {
      const QStringList row = rows[i].split('\t');
      EXPECT_EQ(row[0], row[1]);
      EXPECT_EQ(row[0].toFloat(), times[i]);
    }
  }
  // There is nothing to read or to copy where no point is yet.
  chart.ResetPlotter();
  chart.PutNewPoint(100, 0);
  chart.SetTypeCoord(1);
  chart.SetMathDZ(25);
  Click({680, 200});
  EXPECT_TRUE(Readout(chart.model()).endsWith(" NaN"));
  EXPECT_EQ(ClipboardText(chart.model()).count('\n'), 2);
}

TEST_F(Xychart, ClicksOnTheScalesZoomAndScrollInsideTheLimits) {
  const struct {
    QPoint position;
    float lower, span;
  } clicks[] = {{OnHorizontalScale(2), -400, 800}, {OnHorizontalScale(3), -300, 800},
                {OnHorizontalScale(3), -300, 800}, {OnHorizontalScale(0), -400, 800},
                {OnHorizontalScale(1), -480, 960}, {OnHorizontalScale(1), -500, 1000}};
  chart.SetTypeCoord(4);
  for (const auto& [position, lower, span] : clicks) {
    Click(position);
    EXPECT_FLOAT_EQ(chart.MathLX(), lower);
    EXPECT_FLOAT_EQ(chart.MathDX(), span);
  }
  test::SpinWheel(chart, 1, OnVerticalScale(2));
  EXPECT_FLOAT_EQ(chart.MathDY(), 980);
  Click(OnVerticalScale(3));
  EXPECT_FLOAT_EQ(chart.MathLY(), -500);
  chart.SetMathDY(5000);
  test::SpinWheel(chart, 1, OnVerticalScale(2));
  EXPECT_FLOAT_EQ(chart.MathDY(), 1000);
  chart.SetMathDY(chart.UporDelta());
  Click(OnVerticalScale(1));
  EXPECT_EQ(chart.MathDY(), chart.UporDelta());

  const QVariantMap before = chart.SaveProperties();
  for (const QPoint end : {OnHorizontalScale(3), OnVerticalScale(0), kCorner}) test::DragTo(chart, end);
  EXPECT_TRUE(chart.SaveProperties() == before) << "the end of a drag in the plot is no click on a scale";
}

TEST_F(Xychart, TheCornerFitsATimePlotToTheTimeInView) {
  chart.SetNumPoints(4);
  for (const bool left_right : {false, true}) {
    chart.SetLeftRight(left_right);
    chart.PutXPoints(Floats{10, 20, 300, 400});
    chart.SetMathLZ(chart.UporZNis());
    chart.SetMathDZ(2);
    chart.SetMathDX(1);
    Click(kCorner);
    EXPECT_FLOAT_EQ(chart.MathLX(), 9);
    EXPECT_FLOAT_EQ(chart.MathDX(), 12);
  }
}

TEST_F(Xychart, SenselessViewsLeaveTheChartUsable) {
  StreamHelix();
  chart.SetCurNumPoints(100000);
  chart.resize(200, 150);
  for (const float bad : {0.0F, -1.0F, 1e-38F, 3e38F, NAN, INFINITY}) {
    for (const char* name : {"MathLX", "MathDX", "MathDY", "MathDZ", "UporZNis"}) chart.setProperty(name, bad);
    for (const int code : {1, 4, 8, 77}) {
      chart.SetTypeCoord(code);
      test::SpinWheel(chart, -100, QPoint(100, 60));
      Click({5, 148});
      Picture();
    }
  }
  chart.SetTypeCoord(4);
  chart.AutoScale();
  EXPECT_GT(Curve().height(), 50);
}

}  // namespace
}  // namespace qelora::xychart
