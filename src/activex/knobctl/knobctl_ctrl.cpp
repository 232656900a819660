#include "activex/knobctl/knobctl_ctrl.h"

#include <algorithm>

#include "activex/common/popup_list.h"

namespace qelora::activex {
namespace {

// Hosts can tell the two apart: the first ends in a Cyrillic letter, the second in a Latin one.
constexpr char kTextAfterReset[] = "0.0с";
constexpr char kTextWithoutSelection[] = "0.0c";

/// True for every third notch. All knobs share the count, as they share the wheel.
bool NotchCompletesStep() {
  constexpr int kNotchesPerStep = 3;
  static int notches = 0;
  notches = (notches + 1) % kNotchesPerStep;
  return notches == 0;
}

}  // namespace

CKnobctlCtrl::CKnobctlCtrl(QWidget* parent) : LitDisplay(parent) {
  SetBold(false);
  SetFontFace("Tahoma Cyr");
  Reset();
}

void CKnobctlCtrl::Reset() {
  items_.clear();
  index_ = -1;
  value_ = kTextAfterReset;
  update();
}

void CKnobctlCtrl::AddString(const QString& item) {
  items_ << item;
  update();
}

void CKnobctlCtrl::SetItemIndex(int index) {
  index_ = index >= 0 && index < StringCount() ? index : -1;
  SetValue(items_.value(index_, kTextWithoutSelection));
  emit Modify(Value());
}

void CKnobctlCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  DrawGlass(painter, ShownColor(ClrBgr()));
  painter.setPen(ShownColor(ClrText()));
  DrawCaption(painter, value_, min_length_, items_);
}

void CKnobctlCtrl::contextMenuEvent(QContextMenuEvent* event) {
  if (!IsSwitchedOn()) return;
  ShowPopupList(*this, event->globalPos(),
                {.items = items_,
                 .is_marked = [this](int index) { return index == index_; },
                 .choose = [this](int index) { SetItemIndex(index); }});
}

void CKnobctlCtrl::wheelEvent(QWheelEvent* event) {
  if (!IsSwitchedOn() || items_.isEmpty()) return event->ignore();
  const int notches = wheel_.Take(*event);
  for (int notch = 0; notch < std::abs(notches); ++notch) {
    if (NotchCompletesStep()) SetItemIndex(std::min(std::max(index_ + (notches > 0 ? -1 : 1), 0), StringCount() - 1));
  }
}

/// A knob that is switched off is twice as bright.
QColor CKnobctlCtrl::ShownColor(OleColor color) const {
  const QColor plain = FromOleColor(color);
  const auto doubled = [](int channel) { return std::min(2 * channel, 255); };
  return IsSwitchedOn() ? plain : QColor(doubled(plain.red()), doubled(plain.green()), doubled(plain.blue()));
}

}  // namespace qelora::activex
