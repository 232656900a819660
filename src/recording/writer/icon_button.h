#pragma once

#include <QPushButton>

#include "frame/controls.h"

namespace qelora::writer {

/// A button that shows only its icon. `name` is its object name.
inline QPushButton* IconButton(const char* name, const QIcon& icon, const QString& tip) {
  auto* button = frame::Named(new QPushButton(icon, {}), name, tip);
  button->setAccessibleName(tip);
  return button;
}

}  // namespace qelora::writer
