#include "activex/chart/chart_widget.h"

#include <QMouseEvent>

#include "activex/chart/keys.h"

namespace qelora::chart {
namespace {

static_assert(Qt::LeftButton == 1 && Qt::RightButton == 2 && Qt::MiddleButton == 4);

int ShiftCode(const QInputEvent& event) {
  const Qt::KeyboardModifiers held = event.modifiers();
  return (held & Qt::ShiftModifier ? 1 : 0) + (held & Qt::ControlModifier ? 2 : 0) + (held & Qt::AltModifier ? 4 : 0);
}

}  // namespace

ChartWidget::ChartWidget(QWidget* parent) : QWidget(parent) {
  setMouseTracking(true);
  setFocusPolicy(Qt::StrongFocus);
  setAttribute(Qt::WA_OpaquePaintEvent);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

void ChartWidget::ShowZone(Zone zone) {
  if (zone == zone_) return;
  zone_ = zone;
  setCursor(ZoneCursor(zone));
}

void ChartWidget::ShowPointer(Qt::CursorShape shape) {
  zone_.reset();
  setCursor(shape);
}

void ChartWidget::mousePressEvent(QMouseEvent* event) {
  emit MouseDown(event->button(), ShiftCode(*event), event->pos().x(), event->pos().y());
}

void ChartWidget::mouseReleaseEvent(QMouseEvent* event) {
  emit MouseUp(event->button(), ShiftCode(*event), event->pos().x(), event->pos().y());
}

void ChartWidget::mouseDoubleClickEvent(QMouseEvent*) {
  emit DblClick();
}

void ChartWidget::keyPressEvent(QKeyEvent* event) {
  emit KeyDown(LayoutIndependentKey(*event), ShiftCode(*event));
  QWidget::keyPressEvent(event);
}

}  // namespace qelora::chart
