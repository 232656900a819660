// The grid's mouse and keyboard.

#include <QClipboard>
#include <QGuiApplication>
#include <QMouseEvent>

#include "activex/grid/grid_ctrl.h"
#include "activex/grid/texts.h"
#include "platform/numbers.h"

namespace qelora::grid {
namespace {

using chart::Zone;
using namespace std::chrono_literals;

/// Like a held key, the cursor pauses after its first step; on a curve of few points it goes on at once.
constexpr auto kChasePause = 300ms;
constexpr auto kChasePeriod = 50ms;
constexpr auto kQuickChasePeriod = 1ms;
constexpr int kFewPoints = 100;

}  // namespace

bool CGridCtrl::event(QEvent* event) {
  if (event->type() == QEvent::FocusIn) takes_wheel_ = true;
  if (event->type() == QEvent::FocusOut) takes_wheel_ = false;
  return ChartWidget::event(event);
}

void CGridCtrl::mousePressEvent(QMouseEvent* event) {
  const Zone zone = TrackZone(event->pos());
  if (event->button() == Qt::LeftButton) {
    takes_wheel_ = true;
    if (zone == Zone::kPlot) StartChase(event->pos().x());
  }
  ChartWidget::mousePressEvent(event);
}

void CGridCtrl::mouseMoveEvent(QMouseEvent* event) {
  if (TrackZone(event->pos()) == Zone::kPlot) chased_column_ = event->pos().x();
}

void CGridCtrl::mouseReleaseEvent(QMouseEvent* event) {
  const Zone zone = TrackZone(event->pos());
  if (event->button() == Qt::LeftButton) {
    chase_timer_.stop();
    Edit().Click(zone);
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
  switch (chart::LayoutIndependentKey(*event)) {
    case Qt::Key_A:
    case Qt::Key_Left:
    case Qt::Key_4:
      StepCursor(-1);
      break;
    case Qt::Key_D:
    case Qt::Key_Right:
    case Qt::Key_6:
      StepCursor(1);
      break;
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

void CGridCtrl::StartChase(int column) {
  chased_column_ = column;
  Edit().ApproachCursor(column);
  chase_timer_.start(Size() < kFewPoints ? kQuickChasePeriod : kChasePause);
}

void CGridCtrl::ContinueChase() {
  Edit().ApproachCursor(chased_column_);
  chase_timer_.setInterval(Size() < kFewPoints ? kQuickChasePeriod : kChasePeriod);
}

void CGridCtrl::StepCursor(int points) {
  Edit().StepCursor(points);
  emit MouseWheel();
}

}  // namespace qelora::grid
