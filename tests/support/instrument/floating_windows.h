#pragma once

#include <QApplication>
#include <QWidget>
#include <stdexcept>

#include "support/home.h"
#include "support/instrument/running_dialog.h"

/// For a `RunningDialog` that opens windows without a parent.
namespace qelora::test {

/// The visible window whose title holds this text. Throws when there is none.
inline QWidget& ShownWindow(const QString& title) {
  for (QWidget* window : QApplication::topLevelWidgets()) {
    if (window->isVisible() && window->windowTitle().contains(title)) return *window;
  }
  throw std::runtime_error("no window " + title.toStdString());
}

/// Presses the window's button "save" and chooses a scratch file of this name. Returns its path.
inline QString SaveFrom(QWidget& window, const QString& name) {
  return ChooseFile([&] { Click(Control(window, "save")); }, ScratchPath(name));
}

}  // namespace qelora::test
