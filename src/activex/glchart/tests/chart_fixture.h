#pragma once

#include <gtest/gtest.h>

#include <QPainter>
#include <QTest>
#include <functional>
#include <vector>

#include "activex/glchart/glchart_ctrl.h"

namespace qelora::glchart {

inline constexpr activex::OleColor kRed = 0x0000FF;

inline std::vector<float> Samples(int count, const std::function<double(int)>& value) {
  std::vector<float> samples(count);
  for (int i = 0; i < count; ++i) samples[i] = static_cast<float>(value(i));
  return samples;
}

inline GraphBlock BlockOf(CGlchartCtrl& chart) {
  GraphBlock block;
  chart.InWindPtr(block);
  return block;
}

/// A hidden chart of 640 by 400 pixels, whose curve 0 is the only red in its plot.
class Glchart : public testing::Test {
 protected:
  Glchart() {
    chart_.resize(640, 400);
    chart_.SetClrGrf(kRed);
  }

  /// Loads `size` points that lie at X = 0, 1, 2, ... and shows them all.
  void Load(int size, const std::function<double(int)>& value) {
    chart_.SetSize(size);
    chart_.SetXend(size);
    chart_.SetMathlx(-1);
    chart_.SetMathdx(size + 1);
    chart_.Paint(Samples(size, value));
  }

  void SetYWindow(double start, double span) {
    chart_.SetMathly(start);
    chart_.SetMathdy(span);
  }

  void Show() {
    chart_.show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&chart_, 60000));
  }

  GraphBlock Block() { return BlockOf(chart_); }

  QRect Plot() {
    const GraphBlock block = Block();
    return {block.PlotLeft, block.PlotTop, block.PlotWidth, block.PlotHeight};
  }

  /// The pixel at these shares of the plot's width and height, from its lower left corner.
  QPoint InPlot(double x, double y) {
    const QRect plot = Plot();
    return {plot.left() + 1 + qRound(x * (plot.width() - 2)), plot.bottom() - qRound(y * (plot.height() - 2))};
  }

  QImage Picture() {
    QImage picture(chart_.size(), QImage::Format_RGB32);
    QPainter painter(&picture);
    chart_.DrawPicture(painter, 0, 0, picture.width(), picture.height());
    return picture;
  }

  CGlchartCtrl chart_;
};

}  // namespace qelora::glchart
