#include <QClipboard>
#include <cmath>
#include <numbers>

#include "activex/grid/tests/grid_fixture.h"
#include "support/picture.h"
#include "support/wait.h"

namespace qelora::grid {
namespace {

using test::RedBounds;

TEST_F(Grid, NoSpikeIsLostNotEvenTheLast) {
  std::vector<float> values(100000);
  values[50000] = values[99999] = 1;
  Show(values, -0.5, 1.5);
  const QRect plot = Plot();
  for (const int type : {0, 2, 5, 8}) {
    grid.SetTypeLine(type);
    const QImage picture = Saved();
    const QRect middle = RedBounds(picture, {0, 0, plot.right() - 20, plot.center().y()});
    const QRect end = RedBounds(picture, {plot.right() - 20, 0, 21, plot.center().y()});
    EXPECT_NEAR(middle.center().x(), plot.center().x(), 2) << type;
    EXPECT_NEAR(end.center().x(), plot.right(), 3) << type;
    EXPECT_LE(middle.width(), 2) << type;
    EXPECT_NEAR(ValueOfRow(middle.top()), 1, 0.02) << type;
    EXPECT_NEAR(ValueOfRow(end.top()), 1, 0.02) << type;
  }
}

TEST_F(Grid, LineTypesJoinTheSamplesOfAQuarterRateSineInTheirOwnWay) {
  std::vector<float> values(1000);
  for (int i = 0; i < 1000; ++i) values[i] = std::sin(std::numbers::pi * (i + 0.5) / 2);
  Show(values, -1.2, 1.2);
  grid.SetMathdx(20);
  grid.SetMathlx(500);
  grid.SetMarkPlainData(false);
  // Midway between a, a with -a on either side the spline is at (9a + 9a + a + a) / 16.
  for (const auto& [type, peak] : {std::pair(1, 0.707), {2, 0.707}, {4, 0.707 * 1.25}, {5, 1.0}}) {
    grid.SetTypeLine(type);
    EXPECT_NEAR(ValueOfRow(RedBounds(Saved()).top()), peak, 0.02) << type;
  }
  grid.SetTypeLine(6);
  EXPECT_TRUE(RedBounds(Saved()).isNull());
}

TEST_F(Grid, MarkersRingAllButTheEndPointsInTheMiddleOfTheirCells) {
  Show({0, 0, 0, 0}, -1, 1);
  grid.SetTypeLine(2);
  grid.SetMarkPlainData(false);
  const QRect plot = Plot();
  const QRect line = RedBounds(Saved());
  EXPECT_NEAR(line.left(), plot.left() + plot.width() / 8, 3);
  grid.SetMarkPlainData(true);
  const QRect rings = RedBounds(Saved(), {0, 0, 640, line.top()});
  EXPECT_NEAR(rings.left(), plot.left() + plot.width() * 3 / 8, 4);
  EXPECT_NEAR(rings.right(), plot.left() + plot.width() * 5 / 8, 4);
}

TEST_F(Grid, CurvesOfVeryFewPointsAreDrawn) {
  for (const int size : {1, 2, 3}) {
    for (const int type : {0, 2, 4, 5}) {
      Show(std::vector<float>(size, 0.5), 0, 1);
      grid.SetTypeLine(type);
      EXPECT_NEAR(ValueOfRow(RedBounds(Saved()).center().y()), 0.5, 0.02) << size << " " << type;
    }
  }
}

TEST_F(Grid, ACurveAboveTheWindowRunsAlongItsTopAsFarAsItIsVisible) {
  Show(std::vector<float>(1000, 1e30F), 0, 1);
  const QRect plot = Plot();
  grid.SetNumVisiblePoints(250);
  const QRect curve = RedBounds(Saved());
  EXPECT_NEAR(curve.top(), plot.top(), 1);
  EXPECT_LE(curve.height(), 2);
  EXPECT_NEAR(curve.width(), plot.width() / 4, 2);
  grid.SetNumVisiblePoints(0);
  EXPECT_TRUE(RedBounds(Saved()).isNull());
}

TEST_F(Grid, AGapIsNeitherDrawnNorFittedToAndReadsAsNone) {
  for (const int size : {20, 400, 100000}) {
    for (const int type : {0, 2, 4, 5}) {
      std::vector<float> values(size, 3);
      std::fill(values.begin() + size * 2 / 5, values.begin() + size * 3 / 5, NAN);
      values[size / 2] = 3;
      Show(values, 0, 1);
      grid.SetTypeLine(type);
      grid.AutoScaleY();
      EXPECT_NEAR(grid.Mathly(), 1.8, 1e-6);
      EXPECT_NEAR(grid.Mathdy(), 2.4, 1e-6);

      const QRect plot = Plot();
      const QImage picture = Saved();
      const auto is_drawn = [&](double from, double to) {
        const int left = plot.left() + static_cast<int>(from * plot.width());
        return !RedBounds(picture, {left, 0, static_cast<int>((to - from) * plot.width()), 340}).isNull();
      };
      EXPECT_TRUE(is_drawn(0.3, 0.39) && is_drawn(0.49, 0.55) && is_drawn(0.63, 0.7)) << size << " " << type;
      EXPECT_FALSE(is_drawn(0.42, 0.49) || is_drawn(0.56, 0.59)) << size << " " << type;
    }
  }
  grid.SetMakeUpor(1);
  for (const auto& [point, text] : {std::pair(49999, "NaN"), {50000, "3.0"}}) {
    grid.FormatY("%.1f");
    grid.SetPx(point);
    QTest::keyClick(&grid, Qt::Key_T);
    EXPECT_EQ(QApplication::clipboard()->text().section('\n', 2, 2), text);
  }
}

TEST_F(Grid, AfterglowFadesByItself) {
  grid.SetLuminescence(60);
  Show(std::vector(100, 0.83F), 0, 1);
  const QPoint trace = RedBounds(Saved()).center() + QPoint(7, 0);
  grid.Paint(std::vector{0.1F});
  const int first = qGreen(Saved().pixel(trace));
  EXPECT_LT(first, 150);
  grid.Display();
  EXPECT_GT(qGreen(Saved().pixel(trace)), first);

  grid.SetLuminescence(220);
  grid.show();
  EXPECT_TRUE(test::WaitFor([&] { return Saved().pixel(trace) == qRgb(255, 255, 255); }));
}

TEST_F(Grid, AWindowFarFromZeroHasItsLinesUnlessTheFlagsHideThem) {
  const auto count_lines = [&] {
    const QRect plot = Plot();
    const QImage picture = Saved();
    const auto dark = [&](int y) { return qGreen(picture.pixel(plot.left() + 30, y)) < 100; };
    int lines = 0;
    for (int y = plot.top(); y <= plot.bottom(); ++y) lines += dark(y) && (y == plot.top() || !dark(y - 1));
    return lines;
  };
  grid.SetValid(0);
  grid.SetMathly(1e12);
  EXPECT_EQ(count_lines(), 11);
  grid.SetTypeAbs(kNoHorizontalLines);
  EXPECT_EQ(count_lines(), 2);
}

TEST_F(Grid, ASecondHasALineForEachOfItsTenths) {
  grid.SetValid(0);
  grid.SetTypeAbs(kNoHorizontalLines);
  grid.SetXend(1);
  grid.SetMathdx(1);
  grid.resize(570, 340);
  const QRect plot = Plot();
  ASSERT_EQ(plot.width() / 50, 10);
  const QImage picture = Saved();
  int lines = 0;
  for (int x = plot.left(); x <= plot.right(); ++x) lines += qGreen(picture.pixel(x, plot.center().y())) < 100;
  EXPECT_EQ(lines, 11);
}

TEST_F(Grid, OwnCoordinatesLabelTheSamePointsWhereverTheDataStart) {
  grid.SetTypeAbs(kNoVerticalLines | kOwnCoordinates);
  const QImage by_index = Saved();
  grid.AltC(std::vector<float>{20, 200, 20000});
  const QImage from_zero = Saved();
  EXPECT_FALSE(from_zero.copy(0, 325, 640, 15) == by_index.copy(0, 325, 640, 15));
  grid.SetXend(1100);
  grid.SetXfirst(1000);
  EXPECT_TRUE(Saved() == from_zero);
}

TEST_F(Grid, ALoadedShapeForgetsTheOldCoordinates) {
  grid.SetTypeAbs(kNoVerticalLines | kOwnCoordinates);
  grid.LoadProperties({{"Number", 2}});
  const QImage by_index = Saved();
  grid.AltC(std::vector<float>{20, 200, 20000});
  grid.LoadProperties({{"Number", 3}});
  EXPECT_TRUE(Saved() == by_index);
}

TEST(GridRenderer, UsesEveryPixelOfAFineScreen) {
  Model model;
  model.colors = {.background = 0xFFFFFF, .cursor = 0xFFFFFF};
  model.wash_alpha = 255;
  model.markers = false;
  model.curves.Style(0) = {.color = 0x0000FF, .shown = true, .format = ""};
  Renderer renderer;
  const auto picture = [&](double ratio) {
    model.plot = renderer.LayOut(model, {400, 300});
    renderer.Render(model, {400, 300}, ratio);
    return renderer.picture();
  };
  for (const auto& [points, type] : {std::pair(5000, 0), {500, 2}, {20, 4}}) {
    std::vector<float> ramp(points);
    for (int i = 0; i < points; ++i) ramp[i] = 10 + 80.0 * i / points;
    model.curves.Reshape(points, 1);
    model.curves.Load(0, ramp);
    model.curves.Style(0).line_type = type;
    test::ExpectFinerCurve(picture(1), picture(2));
  }
}

TEST_F(Grid, SenselessWindowsAreRepaired) {
  for (const double bad : {0.0, -1.0, 1e308, -1e308, double{NAN}, double{INFINITY}}) {
    for (const char* name : {"Xfirst", "Xend", "Mathlx", "Mathdx", "Mathly", "Mathdy", "UporNis", "UporDelta"}) {
      CGridCtrl abused;
      abused.resize(200, 120);
      abused.SetTypeAbs(kOwnCoordinates);
      abused.SetTypeLine(5);
      abused.setProperty(name, bad);
      abused.grab();
      abused.AutoScaleY();
      abused.grab();
      EXPECT_TRUE(abused.Mathdx() > 0 && abused.Mathdy() > 0) << name << " " << bad;
    }
  }
}

}  // namespace
}  // namespace qelora::grid
