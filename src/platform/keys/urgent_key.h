#pragma once

#include <QInputEvent>
#include <QKeyCombination>
#include <QObject>
#include <QTimer>
#include <QWidget>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

#include "platform/chord.h"
#include "platform/keys/hot_keys.h"
#include "platform/wakeup.h"

namespace qelora::platform {

/// A key that acts at once, whichever program has the focus. Under X11 a thread of its own hears it, past every grab: a
/// window that hangs, another program's open list or a locked screen keep it from nothing. It may also be pressed
/// before its modifiers; `Chord` tells that from quick typing.
class UrgentKey : public QObject {
 public:
  /// What keeps it from acting everywhere.
  enum class Limit {
    kNone,
    kShared,      ///< It does act; but another program has taken the key, and gets it too.
    kBusyWindow,  ///< The X server has no XInput 2.2: a hanging window or another program's open list come first.
    kOwnWindows,  ///< It acts in this program's windows only.
  };

  /// `act` may be called on any thread. `tell` follows on this one as soon as that is awake; several presses may share
  /// one call. What was clicked or typed before a press is dropped if it still waits then; so is a click that is not
  /// over.
  UrgentKey(QWidget* window, QKeyCombination key, std::function<void()> act, std::function<void()> tell);
  ~UrgentKey() override;

  Limit limit() const { return limit_; }

  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  class Listener;

  Limit FindLimit(bool is_grabbed) const;
  /// Where no thread listens.
  void ServeHere();
  void Hear(const QKeyEvent& event);
  void UpdateChord(Chord::Moment now);
  bool IsOutdated(const QInputEvent& input);
  static void LetGo(QObject& watched, const QEvent& event);

  static constexpr std::int64_t kNever = -1;

  const QKeyCombination key_;
  const std::function<void()> act_;
  const std::function<void()> tell_;
  /// By the X server's clock.
  std::atomic<std::int64_t> pressed_ms_ = kNever;
  std::atomic<int> presses_ = 0;
  int presses_before_click_ = 0;  ///< When the mouse button went down.
  const Wakeup news_{tell_};
  /// As this program's windows hear the keys.
  bool is_key_down_ = false;
  bool are_modifiers_down_ = false;
  Chord chord_;
  QTimer chord_timer_;
  HotKeys hot_keys_;
  std::unique_ptr<Listener> listener_;
  Limit limit_;
};

}  // namespace qelora::platform
