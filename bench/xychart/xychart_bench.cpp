#include <QPainter>
#include <cmath>
#include <numbers>
#include <random>

#include "activex/xychart/xychart_ctrl.h"
#include "support/speed_target.h"

namespace qelora::xychart {
namespace {

const bench::SpeedTarget kFrame("xychart: a frame of 125000 points on a noisy circle / drawPolyline", 1.0 / 3, [] {
  constexpr int kPoints = 125000;
  constexpr QSize kSize(1200, 700);
  CXychartCtrl chart;
  chart.resize(kSize);
  chart.SetTypeCoord(4);
  chart.SetNumPoints(kPoints);
  std::mt19937 random(1);
  std::normal_distribution<double> noise(0, 0.02);
  QPolygonF circle;
  for (int i = 0; i < kPoints; ++i) {
    const double angle = 2 * std::numbers::pi * i / 250;
    circle << QPointF(std::cos(angle) + noise(random), std::sin(angle) + noise(random));
    chart.PutNewPoint(circle.back().x(), circle.back().y());
  }
  chart.SetSquareScale(1);
  const double pixels_per_unit = chart.model().plot.height() / chart.MathDY();
  for (QPointF& point : circle) point = QRectF({}, kSize).center() + point * pixels_per_unit;

  QImage screen(kSize, QImage::Format_RGB32);
  return bench::Ratio([&] { chart.render(&screen); }, [&] { QPainter(&screen).drawPolyline(circle); });
});

/// Streams a batch of points into a chart that holds `held`, and leaves it holding as many.
std::function<void()> Streaming(CXychartCtrl& chart, int held, bool fixed_time) {
  chart.SetNumPoints(held);
  chart.SetFixedTime(fixed_time);
  return [&chart, held] {
    chart.SetCurNumPoints(held);
    for (int i = 0; i < 1000; ++i) chart.PutNewPointXYZ(i, i, i);
  };
}

double StreamingRatio(bool fixed_time) {
  CXychartCtrl large;
  CXychartCtrl small;
  return bench::Ratio(Streaming(large, 1000000, fixed_time), Streaming(small, 100, fixed_time));
}

const bench::SpeedTarget kSliding("xychart: sliding a curve of 1000000 points / of 100", 1.25,
                                  [] { return StreamingRatio(true); });
const bench::SpeedTarget kGrowing("xychart: growing a curve of 1000000 points / of 100", 1.25,
                                  [] { return StreamingRatio(false); });

}  // namespace
}  // namespace qelora::xychart
