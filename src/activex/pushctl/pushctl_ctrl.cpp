#include "activex/pushctl/pushctl_ctrl.h"

#include <QLinearGradient>
#include <QMouseEvent>

#include "activex/common/popup_list.h"

namespace qelora::activex {
namespace {

/// The light on a raised cap, which a dark colour alone would not show.
void DrawSheen(QPainter& painter, const QRect& bounds) {
  QLinearGradient sheen(bounds.topLeft(), bounds.bottomLeft());
  sheen.setColorAt(0, QColor(255, 255, 255, 72));
  sheen.setColorAt(0.5, QColor(255, 255, 255, 0));
  painter.fillRect(bounds, sheen);
}

}  // namespace

CPushctlCtrl::CPushctlCtrl(QWidget* parent) : LitControl(parent) {
  setCursor(Qt::PointingHandCursor);
}

void CPushctlCtrl::SetCaption(const QString& caption) {
  SetAndRepaint(*this, caption_, caption);
  emit Modify(Caption());
}

void CPushctlCtrl::SetDown(bool down) {
  down_ = down;
  SetAndRepaint(*this, looks_pressed_, down);
}

void CPushctlCtrl::SetItemIndex(int index) {
  if (index < -1 || index >= items_.size()) {
    index_ = items_.indexOf(caption_);
    return;
  }
  index_ = index;
  SetCaption(items_.value(index));
}

void CPushctlCtrl::Reset() {
  items_.clear();
  SetItemIndex(-1);
}

void CPushctlCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), ColorFor(*this, FromOleColor(looks_pressed_ ? pressed_color_ : ClrBgr())));
  if (looks_pressed_) {
    DrawBevel(painter, rect(), Relief::kSunken);
  } else if (!flat_) {
    DrawSheen(painter, rect());
    DrawBevel(painter, rect(), Relief::kRaised);
  }
  painter.setPen(ColorFor(*this, FromOleColor(ClrText())));
  DrawCaption(painter, caption_, min_length_);
}

void CPushctlCtrl::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  const bool fixing = style_ == Style::Fixing;
  latched_by_this_press_ = fixing && !down_;
  if (!fixing || latched_by_this_press_) Actuate(true);
}

void CPushctlCtrl::mouseReleaseEvent(QMouseEvent* event) {
  const bool left = event->button() == Qt::LeftButton;
  const QPoint point = event->position().toPoint();
  if (left && !latched_by_this_press_) Actuate(false);
  emit MouseUp(event->button(), event->modifiers(), point.x(), point.y());
  if (left && rect().contains(point)) emit Click();
}

void CPushctlCtrl::contextMenuEvent(QContextMenuEvent* event) {
  ShowPopupList(*this, event->globalPos(),
                {.items = items_,
                 .is_marked = [this](int index) { return index == index_; },
                 .choose = [this](int index) { SetItemIndex(index); }});
}

void CPushctlCtrl::Actuate(bool pressed) {
  if (style_ == Style::Fixing) down_ = pressed;
  SetAndRepaint(*this, looks_pressed_, pressed);
  emit Press(pressed);
}

}  // namespace qelora::activex
