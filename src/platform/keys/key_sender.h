#pragma once

class QObject;

namespace qelora::platform {

/// Presses Ctrl+Space for the whole desktop, as if on the keyboard. It does nothing unless the program runs under X11.
void SendControlSpace();

/// Keeps Ctrl+Space from this program's own controls while `owner` lives. To the one with the focus it would be a
/// click.
void IgnoreControlSpace(QObject* owner);

}  // namespace qelora::platform
