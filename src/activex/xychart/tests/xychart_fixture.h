#pragma once

#include <gtest/gtest.h>

#include <QTest>
#include <cmath>
#include <numbers>

#include "activex/xychart/xychart_ctrl.h"
#include "support/picture.h"

namespace qelora::xychart {

/// An oblong chart on which only the curve is red.
class Xychart : public testing::Test {
 protected:
  Xychart() {
    chart.resize(700, 400);
    chart.SetClrGrfBeg(0x0000FF);
    chart.SetClrGrfEnd(0x0000FF);
    chart.SetClrLeg(0xFF0000);
    chart.SetClrNum(0xFF0000);
    chart.SetClrCur(0xFF0000);
  }

  /// One turn of a unit circle in X and Y that rises in Z, filling the time axis.
  void StreamHelix() {
    constexpr int kPoints = 360;
    chart.SetFixedTime(false);
    for (int i = 0; i < kPoints; ++i) {
      const double angle = 2 * std::numbers::pi * i / kPoints;
      chart.PutNewPointXYZ(std::cos(angle), std::sin(angle), i);
    }
  }

  std::vector<float> Stored(AxisId axis) const {
    const Track& track = chart.model().points[axis];
    std::vector<float> values;
    for (int i = 0; i < track.size(); ++i) values.push_back(track[i]);
    return values;
  }

  QImage Picture() { return chart.grab().toImage(); }
  QRect Curve() { return test::RedBounds(Picture()); }

  /// The middle of a quarter of the vertical scale, from the top, or of the horizontal one, from the left.
  static QPoint OnVerticalScale(int quarter) { return {5, 68 + 89 * quarter}; }
  static QPoint OnHorizontalScale(int quarter) { return {125 + 163 * quarter, 395}; }
  static constexpr QPoint kCorner{5, 395};
  void Click(QPoint position) { QTest::mouseClick(&chart, Qt::LeftButton, {}, position); }

  CXychartCtrl chart;
};

}  // namespace qelora::xychart
