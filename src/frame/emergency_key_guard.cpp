#include "frame/emergency_key_guard.h"

#include <QKeyEvent>
#include <utility>

namespace qelora::frame {

bool EmergencyKeyGuard::eventFilter(QObject*, QEvent* event) {
  if (event->type() != QEvent::KeyPress && event->type() != QEvent::KeyRelease) return false;
  const auto* key = static_cast<QKeyEvent*>(event);
  if (key->key() != Qt::Key_Space) return false;
  // Ctrl may be up again by the time of the release.
  if (event->type() == QEvent::KeyRelease) return std::exchange(is_pressed_, false);
  is_pressed_ = key->modifiers().testFlag(Qt::ControlModifier);
  return is_pressed_;
}

}  // namespace qelora::frame
