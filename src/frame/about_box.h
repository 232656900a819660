#pragma once

#include <QString>

class QWidget;

namespace qelora::frame {

/// Gives a main window its about box, which Ctrl+F1 opens: the window's own menu is the window manager's, and takes no
/// entry of ours. The action has the object name "about".
void AddAboutBox(QWidget& window, const QString& caption, const QString& text);

}  // namespace qelora::frame
