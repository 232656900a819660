// The XY chart's mouse and keyboard.

#include <QMouseEvent>

#include "activex/xychart/cursor.h"
#include "activex/xychart/navigation.h"
#include "activex/xychart/xychart_ctrl.h"

namespace qelora::xychart {
namespace {

using chart::Zone;

constexpr Qt::MouseButtons kActingButtons = Qt::LeftButton | Qt::RightButton;

}  // namespace

void CXychartCtrl::mousePressEvent(QMouseEvent* event) {
  drag_position_ = event->pos();
  pressed_zone_ = TrackZone(event->pos());
  if (pressed_zone_ == Zone::kPlot && (kActingButtons & event->button())) PlaceCursor(Edit(), event->pos());
  ChartWidget::mousePressEvent(event);
}

void CXychartCtrl::mouseMoveEvent(QMouseEvent* event) {
  const Zone zone = TrackZone(event->pos());
  if (!(event->buttons() & kActingButtons)) return;
  const QPoint drag = event->pos() - std::exchange(drag_position_, event->pos());
  if (model_.plane().Is3D()) {
    Turn(Edit().camera, drag, event->buttons());
  } else if (zone == Zone::kPlot) {
    PlaceCursor(Edit(), event->pos());
  }
}

void CXychartCtrl::mouseReleaseEvent(QMouseEvent* event) {
  const Zone zone = TrackZone(event->pos());
  if (kActingButtons & event->button()) Click(Edit(), chart::ClickedZone(pressed_zone_, zone));
  ChartWidget::mouseReleaseEvent(event);
  if (event->button() == Qt::RightButton) ChangeProperties();
}

void CXychartCtrl::mouseDoubleClickEvent(QMouseEvent* event) {
  drag_position_ = event->pos();
  const bool on_view = TrackZone(event->pos()) == Zone::kPlot && model_.plane().Is3D();
  if (on_view && event->button() == Qt::LeftButton) Edit().camera = {};
  ChartWidget::mouseDoubleClickEvent(event);
}

void CXychartCtrl::wheelEvent(QWheelEvent* event) {
  const Zone zone = TrackZone(event->position().toPoint());
  const int notches = wheel_.Take(*event);
  for (int i = 0; i < std::abs(notches); ++i) Wheel(Edit(), zone, notches > 0);
}

void CXychartCtrl::keyPressEvent(QKeyEvent* event) {
  if (control_key_.Completes(*event, {Qt::Key_C, Qt::Key_Insert})) PrintScreen();
  if (control_key_.Completes(*event, {Qt::Key_N})) PutDataToClipboard();
  ChartWidget::keyPressEvent(event);
}

Zone CXychartCtrl::TrackZone(QPoint position) {
  model_.LayOut(size());
  const Zone zone = ZoneAt(model_, position);
  const Plane& plane = model_.plane();
  if (plane.IsFigure() && zone == Zone::kPlot) {
    ShowPointer(Qt::CrossCursor);
  } else {
    ShowZone(plane.Is3D() && zone != Zone::kAutoScale ? Zone::kNone : zone);
  }
  return zone;
}

}  // namespace qelora::xychart
