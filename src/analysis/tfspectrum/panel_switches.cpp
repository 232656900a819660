#include "analysis/tfspectrum/panel_switches.h"

#include <QEvent>
#include <QScreen>
#include <algorithm>

#include "frame/controls.h"

namespace qelora::tfspectrum {

PanelSwitches::PanelSwitches(QWidget& window, int height) : window_(window), closed_height_(height) {
  constexpr int kGrowthMs = 150;
  window.resize(window.width(), height);
  window.installEventFilter(this);
  growth_.setDuration(kGrowthMs);
  connect(&growth_, &QVariantAnimation::valueChanged, this, [this](const QVariant& value) {
    if (growth_.state() == QAbstractAnimation::Running) window_.resize(window_.width(), value.toInt());
  });
  connect(&growth_, &QVariantAnimation::finished, this, &PanelSwitches::ShowStates);
}

activex::CRoundbuttonCtrl* PanelSwitches::Add(const QString& name, QWidget* panel, const QString& show_tip,
                                              const QString& hide_tip) {
  auto* button = frame::Named(new activex::CRoundbuttonCtrl(&window_), name);
  connect(button, &activex::CRoundbuttonCtrl::Press, this,
          [this, place = switches_.size()] { Toggle(switches_[place]); });
  switches_.push_back({button, panel, show_tip, hide_tip});
  ShowStates();
  return button;
}

bool PanelSwitches::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::Resize) PlaceButtons();
  return false;
}

void PanelSwitches::Toggle(Switch& pressed) {
  pressed.is_open = !pressed.is_open;
  // A panel goes at once, and comes when there is room for it.
  if (!pressed.is_open) pressed.panel->hide();
  int height = closed_height_;
  for (const Switch& each : switches_) height += each.is_open ? each.panel->minimumHeight() : 0;
  const int frame = window_.frameGeometry().height() - window_.height();
  height = std::min(height, window_.screen()->availableGeometry().height() - frame);
  growth_.stop();
  growth_.setStartValue(window_.height());
  growth_.setEndValue(height);
  growth_.start();
}

void PanelSwitches::ShowStates() {
  for (const Switch& each : switches_) {
    each.panel->setVisible(each.is_open);
    each.button->SetDirection(each.is_open ? activex::DIRECTION_TOP : activex::DIRECTION_BOTTOM);
    each.button->SetToolTipText(each.is_open ? each.hide_tip : each.show_tip);
  }
  PlaceButtons();
}

void PanelSwitches::PlaceButtons() {
  constexpr int kLastFromRight = 33;
  constexpr int kPitch = 40;
  // The button of an open panel stands at that panel's foot.
  int left = window_.width() - kLastFromRight;
  int below = 0;
  for (auto each = switches_.rbegin(); each != switches_.rend(); ++each, left -= kPitch) {
    const bool is_shown = !each->panel->isHidden();
    each->button->setGeometry(left, window_.height() - kButtonSize - (is_shown ? below : 0), kButtonSize, kButtonSize);
    if (is_shown) below += each->panel->minimumHeight();
  }
}

}  // namespace qelora::tfspectrum
