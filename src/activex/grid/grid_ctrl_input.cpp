// The grid's mouse and keyboard.

#include <QClipboard>
#include <QGuiApplication>
#include <QMouseEvent>

#include "activex/chart/keys.h"
#include "activex/grid/grid_ctrl.h"
#include "activex/grid/texts.h"
#include "platform/numbers.h"

namespace qelora::grid {

using chart::Zone;

bool CGridCtrl::event(QEvent* event) {
  if (event->type() == QEvent::FocusIn) takes_wheel_ = true;
  if (event->type() == QEvent::FocusOut) takes_wheel_ = false;
  return ChartWidget::event(event);
}

void CGridCtrl::mousePressEvent(QMouseEvent* event) {
  pressed_zone_ = TrackZone(event->pos());
  if (event->button() == Qt::LeftButton) {
    takes_wheel_ = true;
    if (pressed_zone_ == Zone::kPlot) chase_.Start(event->pos().x(), Size());
  }
  ChartWidget::mousePressEvent(event);
}

void CGridCtrl::mouseMoveEvent(QMouseEvent* event) {
  if (TrackZone(event->pos()) == Zone::kPlot) chase_.MoveTo(event->pos().x());
}

void CGridCtrl::mouseReleaseEvent(QMouseEvent* event) {
  const Zone zone = TrackZone(event->pos());
  if (event->button() == Qt::LeftButton) {
    chase_.Stop();
    Edit().Click(chart::ClickedZone(pressed_zone_, zone));
  }
  ChartWidget::mouseReleaseEvent(event);
}

void CGridCtrl::wheelEvent(QWheelEvent* event) {
  const int notches = wheel_.Take(*event);
  // The first notch only wakes the grid, so that a stray turn over it changes nothing.
  if (notches == 0 || !std::exchange(takes_wheel_, true)) return;
  const Zone zone = TrackZone(event->position().toPoint());
  for (int i = 0; i < std::abs(notches); ++i) Edit().Wheel(zone, notches > 0);
  emit MouseWheel();
}

void CGridCtrl::keyPressEvent(QKeyEvent* event) {
  if (control_key_.Completes(*event, {Qt::Key_C, Qt::Key_Insert})) PushToClipBoard();
  if (const int points = chart::CursorDirection(*event).x(); points != 0) StepCursor(points);
  switch (chart::LayoutIndependentKey(*event)) {
    case Qt::Key_T:
      QGuiApplication::clipboard()->setText(CursorText(Settled()));
      break;
    case Qt::Key_N:
      QGuiApplication::clipboard()->setText(CursorText(Settled()) +
                                            DataTable(Settled(), platform::UserDecimalSeparator()));
      break;
    default:
      break;
  }
  ChartWidget::keyPressEvent(event);
}

Zone CGridCtrl::TrackZone(QPoint position) {
  const Zone zone = chart::ZoneAt(Settled().plot, position);
  ShowZone(zone);
  return zone;
}

void CGridCtrl::StepCursor(int points) {
  Edit().StepCursor(points);
  emit MouseWheel();
}

}  // namespace qelora::grid
