#include <QClipboard>
#include <QSignalSpy>
#include <cmath>

#include "activex/grid/tests/grid_fixture.h"
#include "activex/grid/texts.h"
#include "support/full_disk.h"
#include "support/input.h"
#include "support/wait.h"

namespace qelora::grid {
namespace {

QString CopiedBy(Qt::Key key, QWidget& widget) {
  QTest::keyClick(&widget, key);
  return QApplication::clipboard()->text();
}

TEST_F(Grid, SettersClampByWhatWasSetBefore) {
  const struct {
    const char* name;
    double written, read;
  } steps[] = {{"Size", -5, 1},
               {"Size", 600000, 500000},
               {"Size", 100, 100},
               {"Number", 21, 20},
               {"Number", 3, 3},
               {"Ind", 7, 2},
               {"Px", 100, 99},
               {"TypeLine", 16, 15},
               {"NumVisiblePoints", 100, 99},
               {"NumVisiblePoints", -7, -1},
               {"Mathlx", 30, 0},
               {"Mathdx", 20, 20},
               {"Mathlx", 30, 30},
               {"Mathdx", 500, 70},
               {"Xfirst", 200, 99.999},
               {"UporNis", 10, 10},
               {"UporVerh", 5, 10.001},
               {"UporVerh", 20, 20},
               {"Mathly", 50, 50},
               {"MakeUpor", 1, 1},
               {"Mathly", 50, 19.999},
               {"Mathdy", 50, 10}};
  for (const auto& [name, written, read] : steps) {
    grid.setProperty(name, written);
    EXPECT_NEAR(grid.property(name).toDouble(), read, 1e-9) << name << " " << written;
  }
}

TEST_F(Grid, LoadingIsSafeForShortCurvesAndAfterFewerCurves) {
  grid.SetSize(4);
  grid.SetNumber(20);
  grid.SetInd(19);
  grid.SetNumber(1);
  grid.FormatY("%.0f%s%n");
  EXPECT_EQ(grid.PaintNet(nullptr), -2);
  EXPECT_EQ(grid.Paint(std::vector<float>{1, INFINITY, 3}), 0);
  EXPECT_EQ(CopiedBy(Qt::Key_N, grid).replace(',', '.'),
            "\nx=   0.00\n1%s%n\n\n0.000000\t1.000000\t\n25.000000\tnan\t\n50.000000\t3.000000\t\n"
            "75.000000\t3.000000\t\n");
}

TEST_F(Grid, KeysCopyTheReadOutAndThePicture) {
  grid.SetNumber(3);
  grid.FormatY("y=%7.2f");
  grid.Paint(std::vector{1.5F});
  grid.SetInd(2);
  grid.SetValid(1);
  grid.Paint(std::vector{-2.0F});
  grid.SetPx(10);
  grid.Formatxy("Канал 1");
  EXPECT_EQ(CopiedBy(Qt::Key_T, grid), "Канал 1\nx=  10.00\ny=   1.50\ny=  -2.00\n\n");
  QTest::keyClick(&grid, Qt::Key_C);
  EXPECT_TRUE(QApplication::clipboard()->image().isNull());
  QTest::keyClick(&grid, Qt::Key_C, Qt::ControlModifier);
  EXPECT_EQ(QApplication::clipboard()->image().size(), grid.size());
}

TEST(GridTable, HoldsTheWindowWithTheUsersSeparatorAndEnds) {
  Model model;
  model.axis_flags = kOwnCoordinates;
  model.curves.LoadCoordinates(std::vector{0.5F, 1.5F, 2.5F, 3.5F});
  model.window.SetWidth(1);
  model.window.SetLeft(1);
  EXPECT_EQ(DataTable(model, ','), "1,500000\t0,000000\t\n2,500000\t0,000000\t\n");
  model.window = {};
  model.curves.Reshape(70000, 1);
  EXPECT_EQ(DataTable(model, ',').count('\n'), 65500);
}

TEST(GridTable, ReadOutsAndRowsGiveEachPointItsXAtEveryZoom) {
  constexpr int kPoints = 1000;
  Model model;
  model.curves.Reshape(kPoints, 1);
  model.window.SetXFirst(-5);
  model.window.SetXEnd(20);
  model.x_format = model.curves.Style(0).format = "%.3f";
  // The value of each point is its X.
  std::vector<float> values(kPoints);
  for (int i = 0; i < kPoints; ++i) values[i] = -5 + i * 0.025F;
  model.curves.Load(0, values);
  for (const auto& view : {chart::Interval{-9, 99}, {0, 10}, {19, 20}, {3, 3.2}, {-5, -4}}) {
    model.window.ShowX(view);
    const double from = std::max(view.from, -5.0);
    const double to = std::min(view.to, 20.0);
    EXPECT_DOUBLE_EQ(model.window.left, from);
    EXPECT_NEAR(model.window.width, to - from, 1e-12);
    for (const double share : {0.0, 0.4, 0.99}) {
      model.cursor = static_cast<int>((std::lerp(from, to, share) + 5) / 0.025);
      model.Settle();
      const std::vector<ReadoutText> texts = Readout(model);
      EXPECT_EQ(texts.at(0).text, texts.at(1).text);
    }
    const QStringList rows = DataTable(model, '.').split('\n', Qt::SkipEmptyParts);
    EXPECT_NEAR(rows.size(), (to - from) / 0.025, 1);
    for (const QString& row : rows)
      EXPECT_NEAR(row.section('\t', 0, 0).toDouble(), row.section('\t', 1, 1).toDouble(), 2e-6);
  }
}

TEST(GridTable, TheReadOutIsTrueAlsoBelowTheLimitsOfTheView) {
  Model model;
  model.window.limit_y = 1;
  model.window.lower_limit = -10;
  model.curves.Style(0).format = "%.2f";
  model.curves.Load(0, std::vector{-14.0F});
  EXPECT_EQ(Readout(model).at(1).text, "-14.00");
}

TEST_F(Grid, AutoScaleFitsTheShownCurvesInTheWindow) {
  const struct {
    std::vector<float> values;
    int shown, log;
    double bottom, span;
  } cases[] = {{{10, 20, 15, 900}, 1, 0, 9, 12},
               {{3, 3, 3, 3}, 1, 0, 1.8, 2.4},
               {{-120, 0, 0, 0}, 1, 1, -110, 120},
               {{5, 6, 7, 8}, 0, 0, -1.2, 2.4}};
  for (const auto& [values, shown, log, bottom, span] : cases) {
    Show(values, 0, 1);
    grid.SetMathdx(3);
    grid.SetValid(shown);
    grid.SetLog(log);
    QTest::mouseClick(&grid, Qt::LeftButton, {}, {5, 335});
    EXPECT_NEAR(grid.Mathly(), bottom, 1e-9);
    EXPECT_NEAR(grid.Mathdy(), span, 1e-9);
  }
}

TEST_F(Grid, ClicksOnTheMarginsScrollAndZoomInsideTheLimits) {
  const auto click_y = [&](int quarter) { QTest::mouseClick(&grid, Qt::LeftButton, {}, {5, 55 + 75 * quarter}); };
  const auto click_x = [&](int quarter) { QTest::mouseClick(&grid, Qt::LeftButton, {}, {110 + 150 * quarter, 335}); };
  grid.SetMathdy(120);
  for (const auto& [quarter, bottom, span] : {std::tuple(0, 20, 120), {1, 32, 96}, {2, 20, 120}, {3, 0, 120}}) {
    click_y(quarter);
    EXPECT_NEAR(grid.Mathly(), bottom, 1e-9) << quarter;
    EXPECT_NEAR(grid.Mathdy(), span, 1e-9) << quarter;
  }
  grid.SetMakeUpor(1);
  grid.SetUporVerh(125);
  click_y(0);
  EXPECT_DOUBLE_EQ(grid.Mathly(), 5);

  grid.SetPx(50);
  click_x(2);
  EXPECT_DOUBLE_EQ(grid.Mathdx(), 80);
  EXPECT_NEAR(grid.Mathlx(), 10, 0.1);
  click_x(3);
  EXPECT_DOUBLE_EQ(grid.Mathlx(), 20);
  for (int i = 0; i < 20; ++i) click_x(2);
  EXPECT_DOUBLE_EQ(grid.Mathdx(), 5);
  for (int i = 0; i < 20; ++i) click_x(0);
  EXPECT_NEAR(grid.Px(), grid.Mathlx() + 5, 1);
  for (int i = 0; i < 20; ++i) click_x(1);
  EXPECT_EQ(grid.Mathlx(), 0);
  EXPECT_EQ(grid.Mathdx(), 100);

  test::DragTo(grid, {410, 335});
  EXPECT_EQ(grid.Mathdx(), 100) << "the end of a drag in the plot is no click on a scale";
}

TEST_F(Grid, TheCursorRunsToTheHeldButtonAndFollowsIt) {
  grid.SetSize(50);
  const QRect plot = Plot();
  const auto cell = [&](int point) { return QPoint(plot.left() + (point + 0.5) * plot.width() / 50, 100); };
  QTest::mousePress(&grid, Qt::LeftButton, {}, cell(40));
  EXPECT_EQ(grid.Px(), 8);
  EXPECT_TRUE(test::WaitFor([&] { return grid.Px() == 40; }));
  test::MoveMouse(grid, cell(10), Qt::LeftButton);
  EXPECT_TRUE(test::WaitFor([&] { return grid.Px() == 10; }));
  QTest::mouseRelease(&grid, Qt::LeftButton, {}, cell(10));
  test::MoveMouse(grid, cell(30));
  test::RunEventsFor(std::chrono::milliseconds(20));
  EXPECT_EQ(grid.Px(), 10);
}

TEST_F(Grid, WheelAndKeysStepOnePointButTheFirstNotchOnlyWakesTheGrid) {
  QSignalSpy stepped(&grid, &CGridCtrl::MouseWheel);
  test::SpinWheel(grid, 1, QPoint(300, 100));
  EXPECT_EQ(grid.Px(), 0);
  test::SpinWheel(grid, 3, QPoint(300, 100));
  EXPECT_EQ(grid.Px(), 3);
  QKeyEvent russian_d(QEvent::KeyPress, u'В', {});
  QApplication::sendEvent(&grid, &russian_d);
  QTest::keyClick(&grid, Qt::Key_6);
  QTest::keyClick(&grid, Qt::Key_Left);
  EXPECT_EQ(grid.Px(), 4);
  EXPECT_EQ(stepped.size(), 4);
  test::SpinWheel(grid, 1, QPoint(5, 130));
  EXPECT_DOUBLE_EQ(grid.Mathdy(), 98);
}

TEST_F(Grid, AFullDiskCostsNoSavedPicture) {
  const QImage good = Saved();
  const auto full_disk = test::LimitFileSize(100);
  EXPECT_FALSE(grid.savePng(test::ScratchPath("grid.png")));
  EXPECT_EQ(QImage(test::ScratchPath("grid.png")), good);
}

TEST_F(Grid, StoredPropertiesComeBackAndAreClamped) {
  Show(std::vector<float>(300), -4, 4);
  grid.SetXfirst(200);
  QVariantMap stored = grid.SaveProperties();
  CGridCtrl copy;
  copy.LoadProperties(stored);
  stored["ClrFon"] = copy.ClrFon();
  EXPECT_EQ(copy.SaveProperties(), stored);

  copy.LoadProperties({{"Size", -1}, {"Number", 99}, {"Ind", 50}, {"Px", 7}, {"TypeLine", 77}, {"Mathdx", 1e9}});
  EXPECT_EQ(QList<int>({copy.Size(), copy.Number(), copy.Ind(), copy.Px(), copy.TypeLine()}),
            QList<int>({1, 20, 19, 0, 15}));
  EXPECT_EQ(copy.Mathlx(), 200);
  EXPECT_EQ(copy.Mathdx(), 100);
}

}  // namespace
}  // namespace qelora::grid
