#include "activex/xychart/depth_canvas.h"

#include <algorithm>
#include <cmath>

#include "activex/chart/pixel_canvas.h"

namespace qelora::xychart {

DepthCanvas::DepthCanvas(QImage& picture, const QRect& viewport)
    : pixels_(picture), viewport_(viewport), nearest_(static_cast<std::size_t>(viewport.width()) * viewport.height()) {}

void DepthCanvas::Line(Vertex from, Vertex to, QRgb color, int width) {
  const auto seen = chart::ClipLine(from.pixel, to.pixel, viewport_);
  if (!seen) return;
  const QPointF run = QPointF(to.pixel) - from.pixel;
  const QPointF to_share = run / std::max(QPointF::dotProduct(run, run), 1.0);
  const QPoint across = std::abs(seen->dx()) >= std::abs(seen->dy()) ? QPoint(0, 1) : QPoint(1, 0);
  const int steps = std::max(std::abs(seen->dx()), std::abs(seen->dy()));
  const QPointF step = QPointF(seen->dx(), seen->dy()) / std::max(steps, 1);
  for (int i = 0; i <= steps; ++i) {
    const QPointF position = seen->p1() + i * step;
    const double share = QPointF::dotProduct(position - from.pixel, to_share);
    const auto nearness = static_cast<float>(from.nearness + share * (to.nearness - from.nearness));
    for (int strand = 0; strand < width; ++strand) {
      Plot(position.toPoint() + across * (strand - width / 2), nearness, color);
    }
  }
}

void DepthCanvas::Plot(QPoint pixel, float nearness, QRgb color) {
  const QPoint offset = pixel - viewport_.topLeft();
  if (offset.x() < 0 || offset.y() < 0 || offset.x() >= viewport_.width() || offset.y() >= viewport_.height()) return;
  float& nearest = nearest_[offset.y() * viewport_.width() + offset.x()];
  if (nearness < nearest) return;
  nearest = nearness;
  *pixels_.At(pixel.x(), pixel.y()) = color;
}

}  // namespace qelora::xychart
