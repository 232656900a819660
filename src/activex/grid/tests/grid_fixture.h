#pragma once

#include <gtest/gtest.h>

#include <QTest>
#include <vector>

#include "activex/grid/grid_ctrl.h"
#include "support/home.h"

namespace qelora::grid {

/// A grid without afterglow, on which only the curve is red and only the grid is black.
class Grid : public testing::Test {
 protected:
  Grid() {
    grid.resize(640, 340);
    grid.SetClrFon(0xFFFFFF);
    grid.SetClrGrf(0x0000FF);
    grid.SetClrGrd(0x000000);
    grid.SetClrDig(0xFF0000);
    grid.SetClrCrs(0xFFFFFF);
    grid.SetLuminescence(255);
    grid.FormatY("");
  }

  /// One point to a unit of X, all in view, with Y from `bottom` to `top`.
  void Show(const std::vector<float>& values, double bottom, double top) {
    grid.SetSize(values.size());
    grid.SetXend(values.size());
    grid.SetMathdx(values.size());
    grid.SetMathly(bottom);
    grid.SetMathdy(top - bottom);
    ASSERT_EQ(grid.Paint(values), 0);
  }

  QImage Saved() {
    const QString path = test::ScratchPath("grid.png");
    EXPECT_TRUE(grid.savePng(path));
    return QImage(path);
  }

  /// The plot, found by its frame: the right edge of the picture is the frame's right side.
  QRect Plot() {
    const QImage picture = Saved();
    const auto is_frame = [&](int x, int y) { return qBlue(picture.pixel(x, y)) < 100; };
    QRect plot = picture.rect();
    while (!is_frame(plot.right(), plot.top())) plot.setTop(plot.top() + 1);
    while (!is_frame(plot.right(), plot.bottom())) plot.setBottom(plot.bottom() - 1);
    while (!is_frame(plot.left(), plot.top() + 3)) plot.setLeft(plot.left() + 1);
    return plot;
  }

  double ValueOfRow(int y) {
    const QRect plot = Plot();
    return grid.Mathly() + grid.Mathdy() * (plot.bottom() - y) / (plot.height() - 1);
  }

  CGridCtrl grid;
};

}  // namespace qelora::grid
