#include "platform/keys/hot_keys.h"

#include <xcb/xcb_keysyms.h>

#include <QGuiApplication>
#include <QShortcut>
#include <QSocketNotifier>
#include <QTimer>
#include <map>

#include "platform/keys/x_keys.h"

namespace qelora::platform {
namespace {

constexpr int kCapsLock = XCB_MOD_MASK_LOCK;
constexpr int kNumLock = XCB_MOD_MASK_2;
constexpr int kChordModifiers = XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_SHIFT | kAltMask;

}  // namespace

/// A connection of its own to the X server, whose end releases the keys.
class HotKeys::Grabs : public QObject {
 public:
  Grabs() {
    if (xcb_connection_has_error(connection_.get())) return;
    notifier_.setSocket(xcb_get_file_descriptor(connection_.get()));
    connect(&notifier_, &QSocketNotifier::activated, this, &Grabs::ReadEvents);
    notifier_.setEnabled(true);
  }

  bool Grab(QKeyCombination key, const std::function<void()>& action) {
    xcb_connection_t* connection = connection_.get();
    if (xcb_connection_has_error(connection)) return false;
    const std::unique_ptr<xcb_key_symbols_t, decltype(&xcb_key_symbols_free)> symbols(xcb_key_symbols_alloc(connection),
                                                                                      xcb_key_symbols_free);
    const auto code = Own(xcb_key_symbols_get_keycode(symbols.get(), SymbolOf(key.key())));
    if (!code || *code == XCB_NO_SYMBOL) return false;

    const int mask = MaskOf(key.keyboardModifiers());
    actions_[{*code, mask}] = action;
    const xcb_window_t root = RootWindow(connection);
    bool grabbed = true;
    for (const int locks : {0, kCapsLock, kNumLock, kCapsLock | kNumLock}) {
      const xcb_void_cookie_t request =
          xcb_grab_key_checked(connection, 0, root, mask | locks, *code, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
      if (Own(xcb_request_check(connection, request))) grabbed = false;
    }
    ReadEvents();  // Waiting for the answers may have taken events from the socket.
    return grabbed;
  }

 private:
  void ReadEvents() {
    while (const auto event = Own(xcb_poll_for_event(connection_.get()))) {
      const auto& key = reinterpret_cast<const xcb_key_press_event_t&>(*event);
      if (event->response_type == XCB_KEY_RELEASE) last_release_ = {key.detail, key.time};
      // A held key repeats as a release and a press at the same moment.
      if (event->response_type != XCB_KEY_PRESS || last_release_ == std::pair(key.detail, key.time)) continue;
      const auto action = actions_.find({key.detail, key.state & kChordModifiers});
      if (action != actions_.end()) QTimer::singleShot(0, this, action->second);
    }
    if (xcb_connection_has_error(connection_.get())) notifier_.setEnabled(false);
  }

  XConnection connection_ = ConnectToX();
  QSocketNotifier notifier_{QSocketNotifier::Read};
  std::map<std::pair<xcb_keycode_t, int>, std::function<void()>> actions_;
  std::pair<xcb_keycode_t, xcb_timestamp_t> last_release_;
};

HotKeys::HotKeys(QWidget* window) : QObject(window), window_(window) {
  if (QGuiApplication::platformName() == "xcb") grabs_ = std::make_unique<Grabs>();
}

HotKeys::~HotKeys() = default;

bool HotKeys::Add(QKeyCombination key, const std::function<void()>& action) {
  // A grabbed key never reaches a window, so the two do not both act.
  auto* shortcut = new QShortcut(QKeySequence(key), window_, this, action, Qt::ApplicationShortcut);
  shortcut->setAutoRepeat(false);
  connect(this, &QObject::destroyed, shortcut, &QObject::deleteLater);
  return Grab(key, action);
}

bool HotKeys::Grab(QKeyCombination key, const std::function<void()>& action) {
  return grabs_ && grabs_->Grab(key, action);
}

}  // namespace qelora::platform
