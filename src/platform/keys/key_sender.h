#pragma once

namespace qelora::platform {

/// Presses Ctrl+Space for the whole desktop, as if on the keyboard. It does nothing unless the program runs under X11.
void SendControlSpace();

}  // namespace qelora::platform
