#pragma once

#include <QSize>

namespace qelora::devhub {

/// What the main window remembers in the user's registry.
struct Placement {
  QSize size{600, 400};  ///< When it is not maximised.
  bool maximized = false;
  bool detailed = false;
  bool autosave = true;
};

Placement LoadPlacement();
void SavePlacement(const Placement& placement);

}  // namespace qelora::devhub
