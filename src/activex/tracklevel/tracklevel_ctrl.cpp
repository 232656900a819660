#include "activex/tracklevel/tracklevel_ctrl.h"

#include <QKeyEvent>
#include <algorithm>
#include <cmath>

#include "activex/common/look.h"

namespace qelora::activex {
namespace {

constexpr double kLogarithmicRatio = 1000;
constexpr QSize kThumb(11, 18);
constexpr int kTrackHeight = 6;
constexpr int kTickLength = 3;

}  // namespace

CTracklevelCtrl::CTracklevelCtrl(QWidget* parent) : QWidget(parent) {
  setFocusPolicy(Qt::StrongFocus);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

double CTracklevelCtrl::Value() const {
  return std::max(minimum_, std::min(value_, maximum_));
}

bool CTracklevelCtrl::IsLogarithmic() const {
  return minimum_ > 0 && maximum_ >= minimum_ * kLogarithmicRatio;
}

double CTracklevelCtrl::Position() const {
  const double position = IsLogarithmic() ? std::log(Value() / minimum_) / std::log(maximum_ / minimum_)
                                          : (Value() - minimum_) / (maximum_ - minimum_);
  return std::isfinite(position) ? position : 0;
}

double CTracklevelCtrl::ValueAt(double position) const {
  if (position <= 0) return minimum_;
  if (position >= 1) return maximum_;
  const double value =
      IsLogarithmic() ? minimum_ * std::pow(maximum_ / minimum_, position) : std::lerp(minimum_, maximum_, position);
  return step_ > 0 ? std::round(value / step_) * step_ : value;
}

double CTracklevelCtrl::XOf(double position) const {
  return kThumb.width() / 2.0 + position * std::max(1, width() - kThumb.width());
}

void CTracklevelCtrl::TakeUserValue(double value) {
  const double before = Value();
  SetValue(value);
  value_ = Value();
  if (value_ != before) emit ValueChanged(value_);
}

void CTracklevelCtrl::Nudge(int hundredths) {
  const double before = Value();
  const double target = ValueAt(Position() + hundredths / 100.0);
  // On a short range a hundredth is less than a step, and would be rounded away.
  TakeUserValue(hundredths > 0 ? std::max(target, before + step_) : std::min(target, before - step_));
}

void CTracklevelCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const int middle = height() / 2;
  const int thumb_x = static_cast<int>(XOf(Position()));

  for (int tick = 0; tick_count_ > 1 && tick < std::min(tick_count_, width()); ++tick) {
    const int x = static_cast<int>(XOf(tick / (tick_count_ - 1.0)));
    painter.fillRect(x, middle + kTrackHeight, 1, kTickLength, ColorFor(*this, kMutedInk));
  }

  const QRect track(kBevelWidth, middle - kTrackHeight / 2, width() - 2 * kBevelWidth, kTrackHeight);
  DrawPanel(painter, track, ColorFor(*this, kGlass));
  painter.fillRect(QRect(track.topLeft(), QPoint(thumb_x, track.bottom())).adjusted(1, 1, 0, -1),
                   ColorFor(*this, kAccent));

  const QRect thumb(QPoint(thumb_x - kThumb.width() / 2, middle - kThumb.height() / 2), kThumb);
  DrawPanel(painter, thumb, ColorFor(*this, kButtonTint), Relief::kRaised);
  painter.fillRect(thumb_x, thumb.top() + 4, 1, thumb.height() - 8, ColorFor(*this, kAccent));
  if (hasFocus()) DrawFocusFrame(painter, thumb);
}

void CTracklevelCtrl::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return event->ignore();
  // Taking hold of the thumb leaves the value as it is; a press beside it brings the thumb there.
  const double offset = event->position().x() - XOf(Position());
  const bool on_thumb = std::abs(offset) <= kThumb.width() / 2.0;
  grip_offset_ = on_thumb ? offset : 0;
  if (!on_thumb) mouseMoveEvent(event);
}

void CTracklevelCtrl::mouseMoveEvent(QMouseEvent* event) {
  if (!(event->buttons() & Qt::LeftButton)) return;
  TakeUserValue(ValueAt((event->position().x() - grip_offset_ - XOf(0)) / (XOf(1) - XOf(0))));
}

void CTracklevelCtrl::wheelEvent(QWheelEvent* event) {
  if (const int notches = wheel_.Take(*event)) Nudge(notches);
}

void CTracklevelCtrl::keyPressEvent(QKeyEvent* event) {
  switch (event->key()) {
    case Qt::Key_Right:
    case Qt::Key_Up:
      return Nudge(1);
    case Qt::Key_Left:
    case Qt::Key_Down:
      return Nudge(-1);
    case Qt::Key_PageUp:
      return Nudge(10);
    case Qt::Key_PageDown:
      return Nudge(-10);
    case Qt::Key_Home:
      return TakeUserValue(minimum_);
    case Qt::Key_End:
      return TakeUserValue(maximum_);
    default:
      QWidget::keyPressEvent(event);
  }
}

}  // namespace qelora::activex
