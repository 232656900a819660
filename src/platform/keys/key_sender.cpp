#include "platform/keys/key_sender.h"

#include <xcb/xcb.h>
#include <xcb/xcb_keysyms.h>
#include <xcb/xtest.h>

#include <QGuiApplication>
#include <QScopeGuard>
#include <cstdlib>

namespace qelora::platform {
namespace {

constexpr xcb_keysym_t kLeftControl = 0xFFE3;
constexpr xcb_keysym_t kSpace = ' ';

void FakeKey(xcb_connection_t* connection, xcb_key_symbols_t* symbols, int event, xcb_keysym_t symbol) {
  xcb_keycode_t* codes = xcb_key_symbols_get_keycode(symbols, symbol);
  if (!codes) return;
  const xcb_void_cookie_t request =
      xcb_test_fake_input_checked(connection, event, *codes, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
  std::free(codes);
  // Waits for the X server: what it has not served when the connection ends is lost.
  std::free(xcb_request_check(connection, request));
}

}  // namespace

void SendControlSpace() {
  if (QGuiApplication::platformName() != "xcb") return;
  xcb_connection_t* connection = xcb_connect(nullptr, nullptr);
  const QScopeGuard disconnect([&] { xcb_disconnect(connection); });
  if (xcb_connection_has_error(connection)) return;

  xcb_key_symbols_t* symbols = xcb_key_symbols_alloc(connection);
  for (const int event : {XCB_KEY_PRESS, XCB_KEY_RELEASE}) {
    for (const xcb_keysym_t symbol : {kLeftControl, kSpace}) FakeKey(connection, symbols, event, symbol);
  }
  xcb_key_symbols_free(symbols);
}

}  // namespace qelora::platform
