#include "activex/gauge/gauge.h"

#include <cmath>

namespace qelora::activex {

Gauge::Gauge(const Defaults& defaults, QWidget* parent)
    : QWidget(parent),
      value_(defaults.value),
      min_(defaults.min),
      max_(defaults.max),
      unit_(defaults.unit),
      point_(defaults.point) {}

QFont Gauge::LabelFont() const {
  QFont font(font_name_);
  font.setPixelSize(font_size_);
  return font;
}

double Gauge::FractionOf(double value) const {
  constexpr double kFarOutOfSight = 1000;  // The painter cannot take every number for a coordinate.
  return std::clamp(RangeFraction(value, min_, max_), -kFarOutOfSight, kFarOutOfSight);
}

void Gauge::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), FromOleColor(back_color_));
  painter.setRenderHint(QPainter::Antialiasing);
  Draw(painter);
}

void InputGauge::SetValue(double value) {
  Gauge::SetValue(value);
  emit ModifyValue(value);
}

void InputGauge::SetMinValue(double min) {
  Gauge::SetMinValue(min);
  if (Value() < min) InputGauge::SetValue(min);
}

void InputGauge::SetMaxValue(double max) {
  Gauge::SetMaxValue(max);
  if (Value() > max) InputGauge::SetValue(max);
}

void InputGauge::MoveTo(double fraction) {
  InputGauge::SetValue(std::lerp(MinValue(), MaxValue(), fraction));
}

void InputGauge::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) SetAndRepaint(*this, dragging_, TakesInput());
}

void InputGauge::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) SetAndRepaint(*this, dragging_, false);
}

void InputGauge::mouseMoveEvent(QMouseEvent* event) {
  if (dragging_ && TakesInput() && event->buttons().testFlag(Qt::LeftButton)) DragTo(event->position());
}

void InputGauge::wheelEvent(QWheelEvent* event) {
  if (!TakesInput()) return event->ignore();
  const int notches = wheel_.Take(*event);
  for (int notch = 0; notch < std::abs(notches); ++notch) Turn(notches > 0 ? 1 : -1);
}

}  // namespace qelora::activex
