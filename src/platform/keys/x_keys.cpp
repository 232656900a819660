#include "platform/keys/x_keys.h"

namespace qelora::platform {
namespace {

constexpr xcb_keysym_t kF1Symbol = 0xFFBE;

}  // namespace

/// Qt and X11 both give Latin characters their own codes.
xcb_keysym_t SymbolOf(Qt::Key key) {
  return key >= Qt::Key_F1 && key <= Qt::Key_F35 ? kF1Symbol + (key - Qt::Key_F1) : static_cast<xcb_keysym_t>(key);
}

int MaskOf(Qt::KeyboardModifiers modifiers) {
  return (modifiers & Qt::ControlModifier ? XCB_MOD_MASK_CONTROL : 0) |
         (modifiers & Qt::ShiftModifier ? XCB_MOD_MASK_SHIFT : 0) | (modifiers & Qt::AltModifier ? kAltMask : 0);
}

}  // namespace qelora::platform
