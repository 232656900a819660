#include "platform/keys/urgent_key.h"

#include <sys/socket.h>
#include <xcb/xcb_keysyms.h>
#include <xcb/xinput.h>

#include <QGuiApplication>
#include <QKeyEvent>
#include <array>
#include <bitset>
#include <chrono>
#include <optional>
#include <thread>

#include "platform/keys/x_keys.h"
#include "platform/thread_priority.h"
#include "platform/waiting.h"

#define explicit is_explicit  // A C header, with fields of that name.
#include <xcb/xkb.h>
#undef explicit

namespace qelora::platform {
namespace {

constexpr int kModifierCount = 8;
constexpr std::chrono::milliseconds kPauseBeforeConnecting{200};
/// Raw events reach a client of this version during grabs too.
constexpr std::uint16_t kLeastMajor = 2, kLeastMinor = 2;

using Keys = std::bitset<256>;

}  // namespace

class UrgentKey::Listener {
 public:
  /// `pressed` gets the moment by the X server's clock, on the listener's thread.
  Listener(QKeyCombination key, std::function<void(xcb_timestamp_t)> pressed)
      : symbol_(SymbolOf(key.key())), modifiers_(MaskOf(key.keyboardModifiers())), pressed_(std::move(pressed)) {
    if (Subscribe()) thread_ = std::jthread(std::bind_front(&Listener::Run, this));
  }

  bool IsRunning() const { return thread_.joinable(); }
  /// False while its connection is broken.
  bool Hears() const { return hears_; }

 private:
  bool Subscribe() {
    xcb_connection_t* x = connection_.get();
    if (xcb_connection_has_error(x)) return false;
    const xcb_query_extension_reply_t* extension = xcb_get_extension_data(x, &xcb_input_id);
    if (!extension || !extension->present) return false;
    const auto version =
        Own(xcb_input_xi_query_version_reply(x, xcb_input_xi_query_version(x, kLeastMajor, kLeastMinor), nullptr));
    if (!version || std::pair(version->major_version, version->minor_version) < std::pair(kLeastMajor, kLeastMinor)) {
      return false;
    }
    const struct {
      xcb_input_event_mask_t head{XCB_INPUT_DEVICE_ALL_MASTER, 1};
      std::uint32_t events = XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE;
    } wanted;
    if (Own(xcb_request_check(x, xcb_input_xi_select_events_checked(x, RootWindow(x), 1, &wanted.head)))) return false;
    extension_ = extension->major_opcode;
    FollowHeldModifiers();
    LearnKeyboard();
    if (const auto keymap = Own(xcb_query_keymap_reply(x, xcb_query_keymap(x), nullptr))) {
      for (std::size_t key = 0; key < down_.size(); ++key) down_[key] = keymap->keys[key / 8] >> key % 8 & 1;
    }
    return true;
  }

  /// Sticky keys hold a modifier that has been let go for the next key.
  void FollowHeldModifiers() {
    xcb_connection_t* x = connection_.get();
    const xcb_query_extension_reply_t* extension = xcb_get_extension_data(x, &xcb_xkb_id);
    if (!extension || !extension->present) return;
    const auto use = Own(xcb_xkb_use_extension_reply(
        x, xcb_xkb_use_extension(x, XCB_XKB_MAJOR_VERSION, XCB_XKB_MINOR_VERSION), nullptr));
    if (!use || !use->supported) return;
    // Who uses this extension hears of another layout by the first two.
    constexpr int kEvents =
        XCB_XKB_EVENT_TYPE_NEW_KEYBOARD_NOTIFY | XCB_XKB_EVENT_TYPE_MAP_NOTIFY | XCB_XKB_EVENT_TYPE_STATE_NOTIFY;
    constexpr int kWholeMap = 0xFF;
    xcb_xkb_select_events(x, XCB_XKB_ID_USE_CORE_KBD, kEvents, 0, kEvents, kWholeMap, kWholeMap, nullptr);
    const auto state = Own(xcb_xkb_get_state_reply(x, xcb_xkb_get_state(x, XCB_XKB_ID_USE_CORE_KBD), nullptr));
    if (state) held_modifiers_ = state->latchedMods | state->lockedMods;
    keyboard_event_ = extension->first_event;
  }

  void LearnKeyboard() {
    xcb_connection_t* x = connection_.get();
    const std::unique_ptr<xcb_key_symbols_t, decltype(&xcb_key_symbols_free)> symbols(xcb_key_symbols_alloc(x),
                                                                                      xcb_key_symbols_free);
    triggers_.reset();
    const auto codes = Own(xcb_key_symbols_get_keycode(symbols.get(), symbol_));
    for (const xcb_keycode_t* code = codes.get(); code && *code != XCB_NO_SYMBOL; ++code) triggers_.set(*code);

    modifier_keys_ = {};
    const auto map = Own(xcb_get_modifier_mapping_reply(x, xcb_get_modifier_mapping(x), nullptr));
    if (!map) return;
    const xcb_keycode_t* code = xcb_get_modifier_mapping_keycodes(map.get());
    for (Keys& keys : modifier_keys_) {
      for (int i = 0; i < map->keycodes_per_modifier; ++i) keys.set(*code++);
      keys.reset(XCB_NO_SYMBOL);
    }
  }

  void Run(const std::stop_token& stop) {
    RaiseThreadPriority();
    do {
      hears_ = true;
      Listen(stop);
      hears_ = false;
    } while (Reconnect(stop));
  }

  /// The X server may drop a single client. False after a stop.
  bool Reconnect(const std::stop_token& stop) {
    while (SleepUnlessStopped(kPauseBeforeConnecting, stop)) {
      connection_ = ConnectToX();
      if (Subscribe()) return true;
    }
    return false;
  }

  /// Until the connection ends.
  void Listen(const std::stop_token& stop) {
    const std::stop_callback hang_up(stop,
                                     [this] { ::shutdown(xcb_get_file_descriptor(connection_.get()), SHUT_RDWR); });
    while (const auto event = Own(xcb_wait_for_event(connection_.get()))) {
      if (event->response_type == XCB_MAPPING_NOTIFY) LearnKeyboard();
      if (event->response_type == keyboard_event_) {
        const auto& state = reinterpret_cast<const xcb_xkb_state_notify_event_t&>(*event);
        if (state.xkbType == XCB_XKB_STATE_NOTIFY) {
          held_modifiers_ = state.latchedMods | state.lockedMods;
        } else {
          LearnKeyboard();
        }
      }
      const auto& key = reinterpret_cast<const xcb_input_raw_key_press_event_t&>(*event);
      if (event->response_type != XCB_GE_GENERIC || key.extension != extension_ || key.detail >= down_.size()) continue;
      down_[key.detail] = key.event_type == XCB_INPUT_RAW_KEY_PRESS;
      const bool is_repeat = key.flags & XCB_INPUT_KEY_EVENT_FLAGS_KEY_REPEAT;
      if (down_[key.detail] && !is_repeat && triggers_[key.detail] && AreModifiersDown()) pressed_(key.time);
    }
  }

  /// Others may be down as well: that of a release which got lost must not keep the key from acting.
  bool AreModifiersDown() const {
    const int missing = modifiers_ & ~held_modifiers_;
    for (int modifier = 0; modifier < kModifierCount; ++modifier) {
      if (missing >> modifier & 1 && (down_ & modifier_keys_[modifier]).none()) return false;
    }
    return true;
  }

  const xcb_keysym_t symbol_;
  const int modifiers_;
  const std::function<void(xcb_timestamp_t)> pressed_;
  XConnection connection_ = ConnectToX();
  std::uint8_t extension_ = 0;
  std::optional<std::uint8_t> keyboard_event_;
  int held_modifiers_ = 0;  ///< By sticky keys, or by a keyboard on the screen.
  Keys triggers_;
  std::array<Keys, kModifierCount> modifier_keys_;
  Keys down_;
  std::atomic<bool> hears_ = false;
  std::jthread thread_;
};

UrgentKey::UrgentKey(QWidget* window, QKeyCombination key, std::function<void()> act, std::function<void()> tell)
    : key_(key), act_(std::move(act)), tell_(std::move(tell)), hot_keys_(window) {
  if (QGuiApplication::platformName() == "xcb") {
    listener_ = std::make_unique<Listener>(key, [this](xcb_timestamp_t time_ms) {
      pressed_ms_ = time_ms;
      act_();
      news_.Ring();
    });
    if (!listener_->IsRunning()) listener_.reset();
  }
  // Where a thread listens, this only keeps the key from being typed into some window.
  limit_ = FindLimit(hot_keys_.Add(key, [this] { ServeHere(); }));
  qApp->installEventFilter(this);
}

UrgentKey::~UrgentKey() = default;

UrgentKey::Limit UrgentKey::FindLimit(bool is_grabbed) const {
  const QString platform = QGuiApplication::platformName();
  if (platform != "xcb" && !platform.startsWith("wayland")) return Limit::kNone;  // The screen is the program's own.
  // Wayland shows its keys to the window that has the focus only, and to X11 programs only while one of them has it.
  if (!qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY")) return Limit::kOwnWindows;
  if (listener_) return is_grabbed ? Limit::kNone : Limit::kShared;
  return is_grabbed ? Limit::kBusyWindow : Limit::kOwnWindows;
}

void UrgentKey::ServeHere() {
  if (listener_ && listener_->Hears()) return;
  act_();
  tell_();
}

bool UrgentKey::eventFilter(QObject* watched, QEvent* event) {
  if (event->isInputEvent() && IsOutdated(*static_cast<QInputEvent*>(event))) return true;
  if (event->type() != QEvent::KeyPress || static_cast<QKeyEvent*>(event)->keyCombination() != key_) {
    return QObject::eventFilter(watched, event);
  }
  // An open box keeps it from being a shortcut.
  if (!static_cast<QKeyEvent*>(event)->isAutoRepeat()) ServeHere();
  return true;
}

bool UrgentKey::IsOutdated(const QInputEvent& input) {
  // The X server's clock begins anew after 49 days, so an old press must be forgotten.
  constexpr std::chrono::milliseconds kLongestHang = std::chrono::hours(1);
  std::int64_t pressed_ms = pressed_ms_;
  if (pressed_ms == kNever || !input.spontaneous() || input.timestamp() == 0) return false;
  const auto lead_ms = static_cast<std::uint32_t>(pressed_ms) - static_cast<std::uint32_t>(input.timestamp());
  if (lead_ms < kLongestHang.count()) return true;
  pressed_ms_.compare_exchange_strong(pressed_ms, kNever);
  return false;
}

}  // namespace qelora::platform
