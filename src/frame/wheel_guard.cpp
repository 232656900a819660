#include "frame/wheel_guard.h"

#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QLineEdit>

namespace qelora::frame {
namespace {

/// The guarded control that the object is or belongs to, if any. The open list of a drop-down list is a window of its
/// own and scrolls freely. An edit box counts too: some step their number.
QWidget* GuardedControl(QObject* object) {
  QWidget* control = nullptr;
  for (auto* widget = qobject_cast<QWidget*>(object); widget; widget = widget->parentWidget()) {
    if (qobject_cast<QComboBox*>(widget) || qobject_cast<QAbstractSpinBox*>(widget) ||
        qobject_cast<QLineEdit*>(widget)) {
      control = widget;
    }
    if (widget->isWindow()) break;
  }
  return control;
}

}  // namespace

bool WheelGuard::eventFilter(QObject* watched, QEvent* event) {
  switch (event->type()) {
    case QEvent::Polish:
      // The wheel must not even move the focus, which would end an entry elsewhere.
      if (QWidget* control = GuardedControl(watched); control && control->focusPolicy() == Qt::WheelFocus) {
        control->setFocusPolicy(Qt::StrongFocus);
      }
      return false;
    case QEvent::MouseButtonPress:
      if (QWidget* control = GuardedControl(watched)) clicked_ = control;
      return false;
    case QEvent::Wheel: {
      QWidget* control = GuardedControl(watched);
      if (!control || (control == clicked_ && control->hasFocus())) return false;
      event->ignore();  // It goes on to the page below.
      return true;
    }
    default:
      return false;
  }
}

}  // namespace qelora::frame
