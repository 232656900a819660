#include "activex/vslider/vslider_ctrl.h"

namespace qelora::activex {

CvsliderCtrl::CvsliderCtrl(QWidget* parent) : Slider({.value = 1, .min = -1, .max = 10.2, .unit = "A"}, parent) {}

void CvsliderCtrl::SetLimits(double one, double other) {
  Gauge::SetMinValue(std::min(one, other));
  Gauge::SetMaxValue(std::max(one, other));
  if (Value() < MinValue() || Value() > MaxValue()) SetValue(Value());
}

void CvsliderCtrl::Draw(QPainter& painter) {
  constexpr double kOverhang = 2.5;
  const VerticalScale layout = Layout();
  layout.Draw(painter, Point() != 0, mirrored_);
  if (mirrored_) painter.setTransform(QTransform(-1, 0, 0, 1, width(), 0), true);
  const QRectF& bar = layout.Bar();
  DrawBar(painter, bar, Qt::Vertical);
  const double y = layout.YOf(FractionOf(Value()));
  const double half_base = FontSize() / 2.0;
  DrawPointer(painter, QPolygonF({{bar.left() - kOverhang, y},
                                  {bar.right() + kOverhang, y - half_base},
                                  {bar.right() + kOverhang, y + half_base}}));
}

void CvsliderCtrl::DragTo(const QPointF& point) {
  // Within a character's height of an edge the pointer snaps to that end.
  if (point.y() <= FontSize()) return MoveTo(1);
  if (point.y() >= height() - FontSize()) return MoveTo(0);
  const QRectF bar = Layout().Bar();
  MoveTo(RangeFraction(point.y(), bar.bottom(), bar.top()));
}

void CvsliderCtrl::Turn(int direction) {
  const double target = FractionOf(Value()) + direction * Layout().GetScale().WheelFraction();
  // Upwards it wraps around already on reaching the top.
  if (direction > 0 && target >= 1 - kAtEnd) return MoveTo(0);
  MoveWrapping(target, direction);
}

}  // namespace qelora::activex
