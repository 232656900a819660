#pragma once

#include <xcb/xcb.h>

#include <QKeyCombination>
#include <cstdlib>
#include <memory>

namespace qelora::platform {

inline constexpr int kAltMask = XCB_MOD_MASK_1;

/// What xcb hands out.
template <typename Reply>
auto Own(Reply* reply) {
  return std::unique_ptr<Reply, void (*)(void*)>(reply, std::free);
}

using XConnection = std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)>;

/// Never null: `xcb_connection_has_error` tells.
inline XConnection ConnectToX() {
  return {xcb_connect(nullptr, nullptr), xcb_disconnect};
}

inline xcb_window_t RootWindow(xcb_connection_t* connection) {
  return xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
}

/// Of a function key, a Latin letter, a digit or the space bar.
xcb_keysym_t SymbolOf(Qt::Key key);

/// Of Ctrl, Shift and Alt.
int MaskOf(Qt::KeyboardModifiers modifiers);

}  // namespace qelora::platform
