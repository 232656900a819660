#include "activex/gauge/slider.h"

#include <QLinearGradient>

namespace qelora::activex {
namespace {

/// Blue at 0, through cyan, green and yellow, to red at 1.
QColor Rainbow(double fraction) {
  constexpr double kBlueHue = 2.0 / 3;
  return QColor::fromHsvF(kBlueHue * (1 - std::clamp(fraction, 0.0, 1.0)), 1, 1);
}

}  // namespace

void Slider::DrawBar(QPainter& painter, const QRectF& bar, Qt::Orientation orientation) const {
  const bool vertical = orientation == Qt::Vertical;
  QLinearGradient rainbow(bar.bottomLeft(), vertical ? bar.topLeft() : bar.bottomRight());
  for (const double quarter : {0.0, 0.25, 0.5, 0.75, 1.0})
    rainbow.setColorAt(quarter, ColorFor(*this, Rainbow(quarter)));
  painter.fillRect(bar, fore_color_ == 0 ? QBrush(rainbow) : ColorFor(*this, FromOleColor(bar_color_)));

  QLinearGradient curvature(bar.topLeft(), vertical ? bar.topRight() : bar.bottomLeft());
  curvature.setStops({{0, QColor(255, 255, 255, 120)},
                      {0.45, QColor(255, 255, 255, 0)},
                      {0.55, QColor(0, 0, 0, 0)},
                      {1, QColor(0, 0, 0, 48)}});
  painter.setBrush(curvature);
  painter.setPen(QPen(kInk, 1, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
  painter.drawRect(QRectF(bar.toRect()).translated(0.5, 0.5));
}

void Slider::DrawPointer(QPainter& painter, const QPolygonF& triangle) const {
  const QColor color = fore_color_ == 0 ? Rainbow(FractionOf(Value())) : FromOleColor(pointer_color_);
  // The halo sets it off from the bar, which has the same colour there.
  painter.setBrush(ColorFor(*this, color));
  painter.setPen(
      QPen(QColor(255, 255, 255, IsDragging() ? 255 : 190), 3.6, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  painter.drawPolygon(triangle);
  painter.setPen(QPen(kInk, 1.2, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  painter.drawPolygon(triangle);
}

void Slider::MoveWrapping(double fraction, int direction) {
  if (direction > 0) {
    MoveTo(fraction > 1 + kAtEnd ? 0 : std::min(fraction, 1.0));
  } else {
    MoveTo(fraction < -kAtEnd ? 1 : std::max(fraction, 0.0));
  }
}

}  // namespace qelora::activex
