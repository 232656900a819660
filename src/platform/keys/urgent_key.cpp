#include "platform/keys/urgent_key.h"

#include <poll.h>
#include <sys/socket.h>
#include <xcb/xcbext.h>
#include <xcb/xinput.h>

#include <QAbstractButton>
#include <QApplication>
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
constexpr std::chrono::milliseconds kUsualAnswerTime{50};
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
      xcb_input_event_mask_t head{XCB_INPUT_DEVICE_ALL, 1};
      std::uint32_t events = XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE;
    } wanted;
    if (Own(xcb_request_check(x, xcb_input_xi_select_events_checked(x, RootWindow(x), 1, &wanted.head)))) return false;
    extension_ = extension->major_opcode;
    FollowHeldModifiers();
    AskForKeyboard();
    LearnKeyboard(xcb_get_modifier_mapping_reply(x, *modifier_request_, nullptr));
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

  void AskForKeyboard() {
    xcb_connection_t* x = connection_.get();
    const xcb_setup_t* setup = xcb_get_setup(x);
    symbol_request_ = xcb_get_keyboard_mapping(x, setup->min_keycode, setup->max_keycode - setup->min_keycode + 1);
    modifier_request_ = xcb_get_modifier_mapping(x);
    xcb_flush(x);
  }

  /// Whoever holds up the X server must not hold up this thread too: until it answers, the keys are where they were.
  void FollowKeyboard() {
    if (!TakeAnswer()) return;  // The one that is due will tell of this change too.
    AskForKeyboard();
    PollUntil([this] { return TakeAnswer(); }, kUsualAnswerTime);
  }

  /// False while one is due.
  bool TakeAnswer() {
    if (!modifier_request_) return true;
    void* answer = nullptr;
    xcb_generic_error_t* error = nullptr;
    if (!xcb_poll_for_reply(connection_.get(), modifier_request_->sequence, &answer, &error)) return false;
    Own(error);
    LearnKeyboard(static_cast<xcb_get_modifier_mapping_reply_t*>(answer));
    return true;
  }

  void LearnKeyboard(xcb_get_modifier_mapping_reply_t* answer) {
    const auto map = Own(answer);
    modifier_request_.reset();
    // It was asked for first, so it has come.
    const auto symbols = Own(xcb_get_keyboard_mapping_reply(connection_.get(), symbol_request_, nullptr));
    if (!symbols || !map) return;
    triggers_.reset();
    const xcb_keysym_t* symbol = xcb_get_keyboard_mapping_keysyms(symbols.get());
    for (int i = 0; i < xcb_get_keyboard_mapping_keysyms_length(symbols.get()); ++i) {
      if (symbol[i] == symbol_) {
        triggers_.set(xcb_get_setup(connection_.get())->min_keycode + i / symbols->keysyms_per_keycode);
      }
    }
    modifier_keys_ = {};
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
    xcb_connection_t* x = connection_.get();
    const std::stop_callback hang_up(stop, [x] { ::shutdown(xcb_get_file_descriptor(x), SHUT_RDWR); });
    while (!xcb_connection_has_error(x)) {
      if (const auto event = Own(xcb_poll_for_event(x))) {
        Hear(*event);
      } else if (!AwaitData()) {
        UpdateChord(*chord_.due());
      }
    }
  }

  /// False when the chord is due first.
  bool AwaitData() const {
    pollfd socket{xcb_get_file_descriptor(connection_.get()), POLLIN, 0};
    constexpr int kForever = -1;
    if (!chord_.due()) return ::poll(&socket, 1, kForever) != 0;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(chord_due_ - std::chrono::steady_clock::now());
    return left.count() > 0 && ::poll(&socket, 1, static_cast<int>(left.count())) != 0;
  }

  void Hear(const xcb_generic_event_t& event) {
    TakeAnswer();
    if (event.response_type == XCB_MAPPING_NOTIFY) FollowKeyboard();
    if (event.response_type == keyboard_event_) {
      const auto& state = reinterpret_cast<const xcb_xkb_state_notify_event_t&>(event);
      if (state.xkbType == XCB_XKB_STATE_NOTIFY) {
        held_modifiers_ = state.latchedMods | state.lockedMods;
        UpdateChord(state.time);
      } else {
        FollowKeyboard();
      }
    }
    const auto& key = reinterpret_cast<const xcb_input_raw_key_press_event_t&>(event);
    if (event.response_type != XCB_GE_GENERIC || key.extension != extension_ || key.detail >= down_.size()) return;
    // Of the two events for each key, that of the master device waits while another program has frozen the keyboard.
    if (key.deviceid != key.sourceid) return;
    const bool is_repeat = key.flags & XCB_INPUT_KEY_EVENT_FLAGS_KEY_REPEAT;
    if (!is_repeat) {
      // The release before a press may have got lost.
      down_[key.detail] = false;
      UpdateChord(key.time);
      down_[key.detail] = key.event_type == XCB_INPUT_RAW_KEY_PRESS;
    }
    UpdateChord(key.time);
  }

  void UpdateChord(xcb_timestamp_t now_ms) {
    if (chord_.Update((down_ & triggers_).any(), AreModifiersDown(), now_ms)) pressed_(now_ms);
    if (chord_.due()) {
      chord_due_ = std::chrono::steady_clock::now() + std::chrono::milliseconds(*chord_.due() - now_ms);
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
  xcb_get_keyboard_mapping_cookie_t symbol_request_{};
  std::optional<xcb_get_modifier_mapping_cookie_t> modifier_request_;  ///< Until it is answered.
  Keys triggers_;
  std::array<Keys, kModifierCount> modifier_keys_;
  Keys down_;
  Chord chord_;
  std::chrono::steady_clock::time_point chord_due_;
  std::atomic<bool> hears_ = false;
  std::jthread thread_;
};

UrgentKey::UrgentKey(QWidget* window, QKeyCombination key, std::function<void()> act, std::function<void()> tell)
    : key_(key), act_(std::move(act)), tell_(std::move(tell)), hot_keys_(window) {
  if (QGuiApplication::platformName() == "xcb") {
    listener_ = std::make_unique<Listener>(key, [this](xcb_timestamp_t time_ms) {
      pressed_ms_ = time_ms;
      ++presses_;
      act_();
      news_.Ring();
    });
    if (!listener_->IsRunning()) listener_.reset();
  }
  // Where a thread listens, this only keeps the key from being typed into some window.
  limit_ = FindLimit(hot_keys_.Grab(key, [this] { ServeHere(); }));
  chord_timer_.setSingleShot(true);
  chord_timer_.setTimerType(Qt::PreciseTimer);
  connect(&chord_timer_, &QTimer::timeout, this, [this] { UpdateChord(chord_.due().value_or(0)); });
  // What is let go in another program's window is not heard here.
  connect(qApp, &QGuiApplication::applicationStateChanged, this, [this] { is_key_down_ = false; });
  // The last filter is asked first, so none of the application's own can keep the key from this one.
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
  ++presses_;
  act_();
  tell_();
}

bool UrgentKey::eventFilter(QObject* watched, QEvent* event) {
  if (event->isInputEvent() && IsOutdated(*static_cast<QInputEvent*>(event))) {
    LetGo(*watched, *event);
    return true;
  }
  // What comes to a window goes on to its controls, and would be heard again.
  if (watched->isWindowType()) {
    const bool is_key = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    if (is_key) Hear(*static_cast<QKeyEvent*>(event));
    if (event->type() == QEvent::MouseButtonPress) presses_before_click_ = presses_;
  }
  return QObject::eventFilter(watched, event);
}

void UrgentKey::Hear(const QKeyEvent& event) {
  if (event.isAutoRepeat()) return;
  const auto now = static_cast<Chord::Moment>(event.timestamp());
  are_modifiers_down_ = (event.modifiers() & key_.keyboardModifiers()) == key_.keyboardModifiers();
  if (event.key() == key_.key()) {
    // Another program may have got the release before a press.
    is_key_down_ = false;
    UpdateChord(now);
    is_key_down_ = event.type() == QEvent::KeyPress;
  }
  UpdateChord(now);
}

void UrgentKey::UpdateChord(Chord::Moment now) {
  if (chord_.Update(is_key_down_, are_modifiers_down_, now)) ServeHere();
  chord_.due() ? chord_timer_.start(static_cast<int>(*chord_.due() - now)) : chord_timer_.stop();
}

/// Whatever was pressed in time must not stay down, as a scroll bar's arrow would; but nothing counts as clicked.
void UrgentKey::LetGo(QObject& watched, const QEvent& event) {
  if (event.type() == QEvent::KeyRelease) {
    if (auto* button = qobject_cast<QAbstractButton*>(QApplication::focusWidget())) button->setDown(false);
  } else if (event.type() == QEvent::MouseButtonRelease) {
    const auto& release = static_cast<const QMouseEvent&>(event);
    constexpr QPointF kOutside(-30'000, -30'000);
    QMouseEvent outside(event.type(), kOutside, kOutside, release.button(), release.buttons(), release.modifiers());
    QCoreApplication::sendEvent(&watched, &outside);
  }
}

bool UrgentKey::IsOutdated(const QInputEvent& input) {
  // The X server's clock begins anew after 49 days, so an old press must be forgotten.
  constexpr std::chrono::milliseconds kLongestHang = std::chrono::hours(1);
  if (!input.spontaneous() || input.timestamp() == 0) return false;
  if (input.type() == QEvent::MouseButtonRelease && presses_ != presses_before_click_) return true;
  std::int64_t pressed_ms = pressed_ms_;
  if (pressed_ms == kNever) return false;
  const auto lead_ms = static_cast<std::uint32_t>(pressed_ms) - static_cast<std::uint32_t>(input.timestamp());
  if (lead_ms < kLongestHang.count()) return true;
  pressed_ms_.compare_exchange_strong(pressed_ms, kNever);
  return false;
}

}  // namespace qelora::platform
