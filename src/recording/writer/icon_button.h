#pragma once

#include <QPushButton>

namespace qelora::writer {

/// A button that shows only its icon. `name` is its object name.
inline QPushButton* IconButton(const char* name, const QIcon& icon, const QString& tip) {
  auto* button = new QPushButton(icon, {});
  button->setObjectName(name);
  button->setToolTip(tip);
  button->setAccessibleName(tip);
  return button;
}

}  // namespace qelora::writer
