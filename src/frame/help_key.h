#pragma once

#include <QApplication>
#include <QKeyEvent>

namespace qelora::frame {

/// Opens the program's page, as F1 does.
inline void PressHelpKey(QWidget& window) {
  QKeyEvent help_key(QEvent::KeyPress, Qt::Key_F1, {});
  QApplication::sendEvent(&window, &help_key);
}

}  // namespace qelora::frame
