#pragma once

#include <QAction>
#include <QToolButton>

#include "frame/controls.h"

namespace qelora::reader {

/// A button that shows the action's icon, with its text for a tool tip. `name` is its object name.
inline QToolButton* ActionButton(const char* name, QAction& action) {
  auto* button = frame::Named(new QToolButton, name);
  button->setDefaultAction(&action);
  button->setMinimumWidth(2 * button->sizeHint().height());
  return button;
}

inline void SetLook(QAction& action, const QIcon& icon, const QString& text) {
  action.setIcon(icon);
  action.setText(text);
}

}  // namespace qelora::reader
