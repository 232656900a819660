#include "activex/vlevel/vlevel_ctrl.h"

#include <QLinearGradient>
#include <QPainterPath>

namespace qelora::activex {
namespace {

QColor Mixed(const QColor& one, const QColor& other) {
  return {(one.red() + other.red()) / 2, (one.green() + other.green()) / 2, (one.blue() + other.blue()) / 2};
}

/// `bar` with half an ellipse on each end.
QPainterPath TubeOutline(const QRectF& bar, double cap_height) {
  QPainterPath outline;
  outline.addRoundedRect(bar.adjusted(0.5, 0.5 - cap_height, 0.5, cap_height - 0.5), bar.width() / 2, cap_height);
  return outline;
}

QLinearGradient Glass(const QRectF& bar) {
  QLinearGradient glass(bar.topLeft(), bar.topRight());
  glass.setStops({{0, QColor(255, 255, 255, 20)},
                  {0.22, QColor(255, 255, 255, 140)},
                  {0.45, QColor(255, 255, 255, 0)},
                  {0.62, QColor(0, 0, 0, 0)},
                  {1, QColor(0, 0, 0, 64)}});
  return glass;
}

}  // namespace

CvlevelCtrl::CvlevelCtrl(QWidget* parent) : Gauge({.value = 1, .min = -1, .max = 10.2, .unit = "ºC"}, parent) {}

void CvlevelCtrl::SetValue(double value) {
  Gauge::SetValue(value);
  peak_ = std::max(peak_, value);
}

void CvlevelCtrl::Draw(QPainter& painter) {
  peak_ = std::max(peak_, Value());  // The initial value counts too, once it has been shown.
  const VerticalScale layout = Layout();
  layout.Draw(painter, Point() != 0);
  const QRectF& bar = layout.Bar();
  const QPainterPath tube = TubeOutline(bar, FontSize() / 2.0);
  const auto fill_up_to = [&](double value, const QColor& color) {
    QPainterPath below;
    below.addRect(QRectF(QPointF(0, layout.YOf(FractionOf(value))), QPointF(width(), height() + 1)));
    painter.fillPath(tube.intersected(below), color);
  };
  const QColor empty = FromOleColor(tube_color_);
  const QColor column = FromOleColor(column_color_);
  painter.fillPath(tube, empty);
  if (track_ && peak_ > Value()) fill_up_to(peak_, Mixed(empty, column));
  fill_up_to(Value(), column);

  const double level = layout.YOf(FractionOf(Value()));
  painter.setPen(QPen(kInk, 0.5));
  painter.drawLine(QLineF(bar.left() + 1, level, bar.right(), level));
  painter.setPen(kInk);
  painter.setBrush(Glass(bar));
  painter.drawPath(tube);
}

}  // namespace qelora::activex
