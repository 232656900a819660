#include "activex/roundbutton/roundbutton_ctrl.h"

#include <QLinearGradient>
#include <QMouseEvent>

#include "activex/common/look.h"

namespace qelora::activex {
namespace {

constexpr QColor kTurquoise(70, 214, 225);
constexpr QColor kFadeStart(0xF5, 0xFC, 0xFD);
constexpr QColor kFadeEnd(0xB5, 0xEE, 0xF3);
constexpr QColor kHoveredRim(0x2A, 0x81, 0x87);
constexpr QColor kPressedRim(0x1C, 0x56, 0x5A);
constexpr QColor kRestingRim(0x80, 0x80, 0x80);
constexpr QColor kRestingBody(210, 210, 210);
constexpr QColor kDisabledBody(192, 192, 192);
constexpr int kFadeMs = 540;

/// The arrow's three corners in a unit square.
QPolygonF Arrow(int direction) {
  constexpr double kTwelfth = 1.0 / 12;
  const auto in_twelfths = [](const QPolygonF& corners) {
    return QTransform::fromScale(kTwelfth, kTwelfth).map(corners);
  };
  switch (direction) {
    case DIRECTION_TOP:
      return in_twelfths({{4, 7}, {6, 4}, {8, 7}});
    case DIRECTION_BOTTOM:
      return in_twelfths({{4, 5}, {6, 8}, {8, 5}});
    case DIRECTION_RIGHT:
      return in_twelfths({{5, 4}, {8, 6}, {5, 8}});
    case DIRECTION_LEFT:
      return in_twelfths({{7, 4}, {4, 6}, {7, 8}});
    default:
      return {};
  }
}

}  // namespace

CRoundbuttonCtrl::CRoundbuttonCtrl(QWidget* parent) : QWidget(parent) {
  setCursor(Qt::PointingHandCursor);
  setMouseTracking(true);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
  fade_.setStartValue(kFadeStart);
  fade_.setEndValue(kFadeEnd);
  fade_.setDuration(kFadeMs);
  connect(&fade_, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
}

void CRoundbuttonCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  DrawBody(painter, QRectF(rect()).adjusted(2, 2, -2, -2));
  painter.setPen(QPen(ColorFor(*this, kInk), 2, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  painter.drawPolyline(QTransform::fromScale(width(), height()).map(Arrow(direction_)));
}

void CRoundbuttonCtrl::DrawBody(QPainter& painter, const QRectF& bounds) const {
  const bool pressed = isEnabled() && pressed_;
  const bool lit = pressed || (isEnabled() && hovered_);
  const QColor unlit = isEnabled() ? kRestingBody : kDisabledBody;
  painter.setPen(pressed ? kPressedRim : lit ? kHoveredRim : kRestingRim);
  painter.setBrush(pressed ? kHoveredRim : Qt::white);
  painter.drawEllipse(bounds);

  const double sunk = pressed ? 1.5 : 0.5;
  const QRectF body = bounds.adjusted(sunk, sunk, -0.5, -0.5);
  QLinearGradient shading(body.topLeft(), body.bottomLeft());
  shading.setStops({{0, Qt::white}, {1, pressed ? kTurquoise : lit ? fade_.currentValue().value<QColor>() : unlit}});
  painter.setPen(Qt::NoPen);
  painter.setBrush(shading);
  painter.drawEllipse(body);

  constexpr int kUpperHalf = 180 * 16;
  painter.setBrush(QColor(255, 255, 255, lit ? 130 : 75));
  painter.drawChord(body, 0, kUpperHalf);
}

void CRoundbuttonCtrl::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) SetAndRepaint(*this, pressed_, true);
}

void CRoundbuttonCtrl::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton || !pressed_) return;
  SetAndRepaint(*this, pressed_, false);
  emit Press();
}

void CRoundbuttonCtrl::mouseMoveEvent(QMouseEvent* event) {
  // No leave event comes while the mouse button is held.
  if (!rect().contains(event->pos())) return Rest();
  if (hovered_) return;
  SetAndRepaint(*this, hovered_, true);
  fade_.start();
}

void CRoundbuttonCtrl::Rest() {
  fade_.stop();
  SetAndRepaint(*this, hovered_, false);
  SetAndRepaint(*this, pressed_, false);
}

}  // namespace qelora::activex
