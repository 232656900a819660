#include <gtest/gtest.h>

#include <QSignalSpy>
#include <QTest>
#include <cmath>
#include <map>
#include <numeric>
#include <random>

#include "activex/cgramma/cgramma.h"
#include "activex/heatplot/heatplot_ctrl.h"
#include "activex/spectrogram/axis_texts.h"
#include "support/home.h"
#include "support/input.h"

namespace qelora::activex {
namespace {

/// Columns one hertz apart from 0, rows half a second apart, levels 0 to 100.
void Configure(SpectrogramView& view, int columns, int rows) {
  view.resize(500, 340);
  view.SetColumns(columns);
  view.SetRows(rows);
  view.SetRowStep(0.5);
  view.SetXLast(columns - 1);
}

/// Appends rows `first` to `end` - 1, with cell = column + 1000 x row.
void AppendNumbered(SpectrogramView& view, int first, int end) {
  std::vector<float> cells(view.Columns());
  for (int row = first; row < end; ++row) {
    std::iota(cells.begin(), cells.end(), 1000.0f * row);
    view.AppendRow(cells);
  }
}

/// Fills the view with level 10, but for level 90 in the given cells.
void FillWithPeak(SpectrogramView& view, const QRect& peak) {
  for (int row = 0; row < view.Rows(); ++row) {
    std::vector<float> cells(view.Columns(), 10);
    if (row >= peak.top() && row <= peak.bottom()) std::fill_n(cells.begin() + peak.left(), peak.width(), 90);
    view.AppendRow(cells);
  }
}

QList<QPoint> PixelsOfPeak(QWidget& view) {
  const QImage image = view.grab().toImage();
  const QRgb color = chart::RampColor(0.9);
  QList<QPoint> pixels;
  for (int y = 0; y < image.height(); ++y) {
    for (int x = 0; x < image.width(); ++x) {
      if (image.pixel(x, y) == color) pixels.append({x, y});
    }
  }
  return pixels;
}

TEST(Spectrogram, EitherViewSavesAWrappedRingThatLoadsCellForCell) {
  CHeatplotCtrl flat;
  CGramma solid;
  for (SpectrogramView* view : std::initializer_list<SpectrogramView*>{&flat, &solid}) {
    Configure(*view, 512, 100);
    view->SetXFirst(10);
    view->SetLevelLow(-5);
    view->SetReadoutFormat("Задержка %7.2fмс  Время %5.0f с  Уровень %7.2f мВ*мВ");
    view->SetTimeUnit("сек.");
    view->SetComment(7, "последняя");
    AppendNumbered(*view, -37, 100);
    const QString path = test::ScratchPath("a.gru");
    ASSERT_TRUE(view->Save(path));

    CHeatplotCtrl loaded;
    ASSERT_TRUE(loaded.Load(path));
    ASSERT_EQ(QSize(loaded.Columns(), loaded.Rows()), QSize(512, 100));
    for (int row = 0; row < 100; ++row) {
      for (int column = 0; column < 512; ++column) ASSERT_EQ(loaded.Cell(column, row), column + 1000 * row);
    }
    EXPECT_EQ(std::tuple(loaded.XFirst(), loaded.XLast(), loaded.RowStep(), loaded.LevelLow(), loaded.TimeSpan()),
              std::tuple(10, 511, 0.5, -5, 49.5));
    EXPECT_EQ(loaded.Axes(), (formats::SpectrogramAxes{{"Задержка", "мс"}, {"Время", "сек."}, {"Уровень", "мВ*мВ"}}));
    EXPECT_EQ(loaded.Comment(7), "последняя");
  }
}

TEST(Spectrogram, ACutOrForeignFileChangesNothing) {
  CHeatplotCtrl view;
  Configure(view, 8, 4);
  AppendNumbered(view, 0, 4);
  const QString path = test::ScratchPath("a.gru");
  ASSERT_TRUE(view.Save(path));
  const QByteArray good = test::ReadFile(path);
  Configure(view, 5, 3);
  AppendNumbered(view, 0, 3);
  const QImage before = view.grab().toImage();
  for (const QByteArray& bytes : {good.chopped(4), QByteArray(400, '#')}) {
    EXPECT_FALSE(view.Load(test::WriteFile(path, bytes)));
    EXPECT_EQ(view.Cell(4, 2), 2004);
    EXPECT_EQ(view.grab().toImage(), before);
  }
  EXPECT_FALSE(view.Save(path + "/below a file.gru"));
}

TEST(Spectrogram, OnlyWrittenRowsAreSavedWithTheBandCentres) {
  CHeatplotCtrl view;
  Configure(view, 3, 10);
  view.SetXTable(std::array{31.5f, 63.0f, 125.0f, 250.0f});
  view.AppendRow(std::array{1.0f, 90.0f});
  EXPECT_EQ(view.Cell(2, 9), 90);
  for (const QPoint absent : {QPoint(2, 8), QPoint(3, 9), QPoint(-1, -1)}) {
    EXPECT_TRUE(std::isnan(view.Cell(absent.x(), absent.y()))) << absent.x();
  }

  const QString path = test::ScratchPath("a.grn");
  CHeatplotCtrl loaded;
  ASSERT_TRUE(view.Save(path) && loaded.Load(path));
  EXPECT_EQ(loaded.Rows(), 1);
  EXPECT_EQ(loaded.XOfColumn(2), 125);

  view.Clear();
  const QString empty_path = test::ScratchPath("empty.grn");
  ASSERT_TRUE(view.Save(empty_path) && loaded.Load(empty_path));
  EXPECT_EQ(loaded.Rows(), 0);
  QTest::mouseClick(&loaded, Qt::LeftButton);
  EXPECT_TRUE(PixelsOfPeak(loaded).isEmpty());
  ASSERT_TRUE(loaded.Load(path));
  EXPECT_FALSE(PixelsOfPeak(loaded).isEmpty());
}

TEST(Spectrogram, ACellWithoutALevelReadsNaNWithoutItsUnit) {
  CGramma view;
  Configure(view, 1, 1);
  view.SetReadoutFormat("Частота %.1f Гц   Время %.1f с   Уровень %.6g g");
  EXPECT_EQ(view.ReadoutText(), "Частота 0.0 Гц   Время 0.0 с   Уровень NaN") << "before the first row";
  view.AppendRow(std::array{0.5f});
  EXPECT_EQ(view.ReadoutText(), "Частота 0.0 Гц   Время 0.0 с   Уровень 0.5 g");
  view.AppendRow(std::array{std::numeric_limits<float>::quiet_NaN()});
  EXPECT_EQ(view.ReadoutText(), "Частота 0.0 Гц   Время 0.0 с   Уровень NaN");
}

TEST(Spectrogram, RowsAreCutToTheCapacityWhicheverSizeIsSetFirst) {
  CGramma view;
  view.SetRows(400);
  view.SetColumns(65536);
  EXPECT_EQ(view.Rows(), 152);
  view.SetColumns(512);
  EXPECT_EQ(view.Rows(), 400);
}

TEST(Spectrogram, TheFittedLevelRangePassesOverWhatIsNoLevel) {
  CHeatplotCtrl view;
  Configure(view, 4, 10);
  view.AppendRow(std::array{-INFINITY, 20.0f, NAN, 70.0f});
  view.FitLevelRange();
  EXPECT_EQ(std::pair(view.LevelLow(), view.LevelSpan()), std::pair(20.0, 50.0));
  view.SetUpperLimit(60);
  view.SetLimitsOn(true);
  view.FitLevelRange();
  EXPECT_EQ(view.LevelSpan(), 40);
}

TEST(Spectrogram, ReadoutFormatsNameTheAxes) {
  const std::pair<const char*, formats::SpectrogramAxes> cases[] = {
      {"Частота% .2fГц    время% .2fс    уровень% .2fдБ (1 мкВ)",
       {{"Частота", "Гц"}, {"время", "с"}, {"уровень", "дБ (1 мкВ)"}}},
      {"Частота %7.4f Гц, Время %7.2f c Уровень %7.3f", {{"Частота", "Гц"}, {"Время", "c"}, {"Уровень", ""}}},
      {"Гармоника %7.0f Время %7.1fс Уровень %7.2f %", {{"Гармоника", ""}, {"Время", "с"}, {"Уровень", "%"}}},
      {"", {}}};
  for (const auto& [format, axes] : cases) EXPECT_EQ(AxesOfReadoutFormat(format), axes) << format;
}

TEST(Heatplot, OneCellAmongMillionsShowsInItsPlaceAndTakesTheCursor) {
  for (const bool time_across : {false, true}) {
    CHeatplotCtrl view;
    Configure(view, 2000, 1500);
    view.SetTimeAcross(time_across);
    FillWithPeak(view, QRect(1501, 375, 1, 1));
    const QList<QPoint> pixels = PixelsOfPeak(view);
    ASSERT_EQ(pixels.size(), 1);
    const QRectF picture = view.PictureRect();
    EXPECT_NEAR(pixels[0].x(), picture.left() + picture.width() * (time_across ? 0.25 : 0.75), 1.5);
    EXPECT_NEAR(pixels[0].y(), picture.bottom() - picture.height() * (time_across ? 0.75 : 0.25), 1.5);

    QSignalSpy releases(&view, &SpectrogramView::MouseUp);
    QTest::mouseClick(&view, Qt::LeftButton, {}, pixels[0]);
    EXPECT_EQ(view.ReadoutText(), "Частота 1501.00 Гц    Время 187.50 с    Уровень 90.00");
    EXPECT_EQ(releases.size(), 1);
  }
}

/// Also run at other scale factors: see CMakeLists.txt.
TEST(Spectrogram, EveryPixelOfTheScreenShowsACellOfItsOwn) {
  CHeatplotCtrl flat;
  CGramma solid;
  for (SpectrogramView* view : std::initializer_list<SpectrogramView*>{&flat, &solid}) {
    for (int width = 300; width < 304; ++width) {
      Configure(*view, 1, 1);
      view->resize(width, 200);
      const double picture_width =
          view == &flat ? flat.PictureRect().width() : solid.Project(1, 1, 0).x() - solid.Project(0, 1, 0).x();
      std::vector<float> comb(qRound(picture_width * view->devicePixelRatioF()), 10);
      for (std::size_t column = 1; column < comb.size(); column += 2) comb[column] = 90;
      view->SetColumns(static_cast<int>(comb.size()));
      view->AppendRow(comb);

      // The cursor spoils some lines, and may hide the first teeth of the others.
      std::map<int, std::vector<int>> teeth_by_line;
      for (const QPoint pixel : PixelsOfPeak(*view)) teeth_by_line[pixel.y()].push_back(pixel.x());
      const auto is_whole_comb = [&](const auto& line) {
        const std::vector<int>& teeth = line.second;
        return teeth.size() >= comb.size() / 2 - 2 &&
               std::ranges::adjacent_find(teeth, [](int left, int right) { return right - left != 2; }) == teeth.end();
      };
      EXPECT_TRUE(std::ranges::any_of(teeth_by_line, is_whole_comb))
          << view->metaObject()->className() << " at " << width;
    }
  }
}

TEST(Heatplot, AScrolledPictureIsThatOfAViewNeverPaintedBefore) {
  CHeatplotCtrl scrolled;
  CHeatplotCtrl fresh;
  Configure(scrolled, 600, 1000);
  Configure(fresh, 600, 1000);
  std::mt19937 random(1);
  std::vector<float> cells(600);
  for (int row = 0; row < 1800; ++row) {
    for (float& cell : cells) cell = random() % 100;
    for (CHeatplotCtrl* view : {&scrolled, &fresh}) row == 300 ? view->Clear() : view->AppendRow(cells);
    if (row % 97 == 0 || row > 1795) scrolled.grab();
  }
  EXPECT_EQ(scrolled.grab().toImage(), fresh.grab().toImage());
  scrolled.Clear();
  const QImage cleared = scrolled.grab().toImage();
  EXPECT_GT(qGray(cleared.pixel(scrolled.PictureRect().center())), 200);
}

TEST(Heatplot, WhateverChangesBetweenFramesThePictureIsThatOfAWholeDrawing) {
  std::mt19937 random(1);
  std::vector<float> cells(300);
  for (const bool time_across : {false, true}) {
    CHeatplotCtrl view;
    Configure(view, 300, 900);
    view.SetTimeAcross(time_across);
    for (int step = 0; step < 300; ++step) {
      for (unsigned rows = random() % 5; rows > 0; --rows) {
        for (float& cell : cells) cell = random() % 50 == 0 ? NAN : random() % 100;
        if (random() % 9 == 0) std::ranges::fill(cells, NAN);
        view.AppendRow(cells);
      }
      const QPointF place(60 + random() % 400, 60 + random() % 200);
      switch (random() % 12) {
        case 0:
          test::TurnWheel(view, random() % 3 ? 1 : -1, place);
          break;
        case 1:
          view.SetLevelLow(random() % 40);
          break;
        case 2:
          view.resize(400 + random() % 3, 300 + random() % 3);
          break;
        case 3:
          view.Clear();
          break;
      }
      const QImage picture = view.grab().toImage();
      const double low = view.LevelLow();
      view.SetLevelLow(low + 1);
      view.grab();
      view.SetLevelLow(low);
      ASSERT_EQ(picture, view.grab().toImage()) << step;
    }
  }
}

TEST(Heatplot, WheelZoomsAboutThePointerDraggingPansAndADoubleClickShowsAll) {
  CHeatplotCtrl view;
  Configure(view, 1001, 201);
  QSignalSpy changes(&view, &SpectrogramView::ViewChanged);
  const QRectF picture = view.PictureRect();
  test::TurnWheel(view, 1, picture.center());
  test::TurnWheel(view, 1, {5, picture.top()});
  EXPECT_NEAR(view.XStart(), 100, 1e-6);
  EXPECT_NEAR(view.XSpan(), 800, 1e-6);
  EXPECT_NEAR(view.TimeStart(), 20, 1e-6);
  test::TurnWheel(view, 1, picture.center(), Qt::ControlModifier);
  EXPECT_NEAR(view.LevelLow(), 10, 1e-6);
  EXPECT_EQ(changes.size(), 3);

  QTest::mousePress(&view, Qt::RightButton, {}, {400, 100});
  QTest::mouseMove(&view, {100, 100});
  QTest::mouseRelease(&view, Qt::RightButton, {}, {100, 100});
  EXPECT_NEAR(view.XStart(), 200, 1e-6) << "the view stops at the end of the data";
  QTest::mouseDClick(&view, Qt::LeftButton);
  EXPECT_EQ(std::pair(view.XSpan(), view.TimeSpan()), std::pair(1000.0, 100.0));
}

TEST(Spectrogram, KeysMoveTheCursorTheWayTheyPointAndStopAtTheEdge) {
  CHeatplotCtrl flat;
  CGramma solid;
  Configure(flat, 10, 20);
  Configure(solid, 10, 20);
  QSignalSpy moves(&flat, &SpectrogramView::CursorMoved);
  for (const Qt::Key key : {Qt::Key_Left, Qt::Key_D, Qt::Key_6, Qt::Key_W, Qt::Key_Down}) QTest::keyClick(&flat, key);
  EXPECT_EQ(QPoint(flat.CursorColumn(), flat.CursorRow()), QPoint(2, 18));
  EXPECT_EQ(moves.size(), 3);
  for (const Qt::Key key : {Qt::Key_Right, Qt::Key_Up, Qt::Key_8}) QTest::keyClick(&solid, key);
  EXPECT_EQ(QPoint(solid.CursorColumn(), solid.CursorRow()), QPoint(1, 17));
}

TEST(CGramma, AToneOneCellWideIsARidgeAtItsLevelAndCanBeClicked) {
  CGramma view;
  Configure(view, 8000, 100);
  FillWithPeak(view, QRect(2000, 0, 1, 100));
  const QList<QPoint> crest = PixelsOfPeak(view);
  const QPointF front = view.Project(0.25, 1, 0.9);
  const QPointF back = view.Project(0.25, 0, 0.9);
  ASSERT_GT(crest.size(), 0.9 * (front.y() - back.y()));
  EXPECT_LT(QLineF(crest.front(), back).length(), 3);
  EXPECT_LT(QLineF(crest.back(), front).length(), 3);

  QTest::mouseClick(&view, Qt::LeftButton, {}, crest[crest.size() / 2]);
  EXPECT_EQ(view.CursorColumn(), 2000);
  EXPECT_NEAR(view.CursorRow(), 50, 2);
}

}  // namespace
}  // namespace qelora::activex
