#include <QKeyEvent>
#include <algorithm>
#include <cmath>

#include "activex/chart/keys.h"
#include "activex/spectrogram/spectrogram_view.h"

namespace qelora::activex {
namespace {

constexpr double kZoomPerNotch = 0.8;

int Sign(double value) {
  return (value > 0) - (value < 0);
}

}  // namespace

void SpectrogramView::mousePressEvent(QMouseEvent* event) {
  drag_position_ = event->position();
  mouseMoveEvent(event);
}

void SpectrogramView::mouseMoveEvent(QMouseEvent* event) {
  if (event->buttons() & Qt::LeftButton) {
    if (const std::optional<QPoint> cell = CellAt(event->position())) MoveCursor(*cell);
  } else if (event->buttons() & Qt::RightButton && event->position() != drag_position_) {
    const QPointF shift = FractionsAt(drag_position_) - FractionsAt(event->position());
    drag_position_ = event->position();
    x_.Pan(shift.x());
    time_.Pan(shift.y());
    AnnounceView();
  }
}

void SpectrogramView::mouseReleaseEvent(QMouseEvent*) {
  emit MouseUp();
}

void SpectrogramView::mouseDoubleClickEvent(QMouseEvent*) {
  x_.ShowAll();
  time_.ShowAll();
  AnnounceView();
}

void SpectrogramView::wheelEvent(QWheelEvent* event) {
  const int notches = wheel_.Take(*event);
  if (notches == 0) return;
  const double factor = std::pow(kZoomPerNotch, notches);
  const QPointF anchor = FractionsAt(event->position());
  const Dimension dimension = event->modifiers() & Qt::ControlModifier ? Dimension::kLevel
                              : event->modifiers() & Qt::ShiftModifier ? Dimension::kTime
                                                                       : DimensionAt(event->position());
  switch (dimension) {
    case Dimension::kX:
      x_.Zoom(factor, std::clamp(anchor.x(), 0.0, 1.0));
      break;
    case Dimension::kTime:
      time_.Zoom(factor, std::clamp(anchor.y(), 0.0, 1.0));
      break;
    case Dimension::kLevel:
      SetLevelLow(level_low_ + level_span_ * (1 - factor) / 2);
      SetLevelSpan(level_span_ * factor);
      break;
  }
  AnnounceView();
}

void SpectrogramView::keyPressEvent(QKeyEvent* event) {
  const QPoint direction = chart::CursorDirection(*event);
  if (direction.isNull()) return QWidget::keyPressEvent(event);

  // The key names a direction on the screen; the view knows which of its axes runs that way.
  const QPointF along = FractionsAt(direction) - FractionsAt({});
  const bool along_time = along.y() != 0;
  const QPoint cell = cursor_ + (along_time ? QPoint(0, Sign(along.y())) : QPoint(Sign(along.x()), 0));
  if (!QRect(0, 0, Columns(), Rows()).contains(cell)) return;
  x_.Reveal(cell.x());
  time_.Reveal(cell.y());
  MoveCursor(cell);
}

void SpectrogramView::MoveCursor(QPoint cell) {
  if (cell == cursor_) return;
  SetAndRepaint(*this, cursor_, cell);
  emit CursorMoved();
}

void SpectrogramView::AnnounceView() {
  update();
  emit ViewChanged();
}

}  // namespace qelora::activex
