#include "activex/hslider/hslider_ctrl.h"

#include "activex/gauge/scale_painting.h"

namespace qelora::activex {

ChsliderCtrl::ChsliderCtrl(QWidget* parent) : Slider({.value = 1, .min = 0, .max = 10, .unit = "mV"}, parent) {}

QRectF ChsliderCtrl::Bar() const {
  constexpr double kBottomMargin = 5;
  const double side = 3 * CharacterWidth(LabelFont());
  const double top = 3 * FontSize() + kTickLength;
  return {side, top, std::max(1.0, width() - 2 * side), std::max(1.0, height() - kBottomMargin - top)};
}

Scale ChsliderCtrl::CurrentScale() const {
  return Scale::Horizontal(MinValue(), MaxValue(), Bar().width(), CharacterWidth(LabelFont()));
}

void ChsliderCtrl::Draw(QPainter& painter) {
  constexpr double kOverhang = 2.5;
  const QRectF bar = Bar();
  const QLineF axis(bar.topLeft(), bar.topRight());
  DrawScale(painter, axis);
  DrawBar(painter, bar, Qt::Horizontal);
  const double x = axis.pointAt(FractionOf(Value())).x();
  const double half_base = 2 * CharacterWidth(LabelFont());
  DrawPointer(painter, QPolygonF({{x, bar.top() - kOverhang},
                                  {x - half_base, bar.bottom() + kOverhang},
                                  {x + half_base, bar.bottom() + kOverhang}}));
}

void ChsliderCtrl::DrawScale(QPainter& painter, const QLineF& axis) const {
  const Scale scale = CurrentScale();
  DrawTicks(painter, scale.Ticks(Point() != 0), axis, {0, -1});
  if (!scale.HasLabels()) return;
  const QPointF label_row(0, -kTickLength - 0.6 * FontSize());
  const QPointF unit_row = label_row - QPointF(0, 1.2 * FontSize());
  painter.setPen(kInk);
  painter.setFont(LabelFont());
  for (const ScaleLabel& label : scale.Labels()) {
    DrawLabel(painter, axis.pointAt(label.fraction) + label_row, LabelText(label.number, label.decimals));
  }
  UnitRow(scale.Exponent(), Unit(), LabelFont()).Draw(painter, axis.center() + unit_row);
}

void ChsliderCtrl::DragTo(const QPointF& point) {
  const QRectF bar = Bar();
  MoveTo(std::clamp(RangeFraction(point.x(), bar.left(), bar.right()), 0.0, 1.0));
}

void ChsliderCtrl::Turn(int direction) {
  MoveWrapping(FractionOf(Value()) + direction * CurrentScale().WheelFraction(), direction);
}

}  // namespace qelora::activex
