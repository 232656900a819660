#include "frame/emergency_key_guard.h"

#include <QAbstractButton>
#include <QApplication>

namespace qelora::frame {

bool EmergencyKeyGuard::eventFilter(QObject*, QEvent* event) {
  if (event->type() != QEvent::KeyPress && event->type() != QEvent::KeyRelease) return false;
  const auto& key = *static_cast<QKeyEvent*>(event);
  const bool is_space = key.key() == Qt::Key_Space;
  const bool has_control = key.modifiers().testFlag(Qt::ControlModifier);
  if (key.isAutoRepeat()) return is_space && (is_emergency_ || has_control);

  const bool is_press = event->type() == QEvent::KeyPress;
  if (is_space && is_press) {
    chord_ = {};
    is_emergency_ = false;
  }
  if (is_space) is_space_down_ = is_press;
  if (chord_.Update(is_space_down_, has_control, static_cast<platform::Chord::Moment>(key.timestamp()))) {
    is_emergency_ = true;
    // The space bar may have come first, and pressed it.
    if (auto* button = qobject_cast<QAbstractButton*>(QApplication::focusWidget())) button->setDown(false);
  }
  return is_space && is_emergency_;
}

}  // namespace qelora::frame
