#pragma once

#include <QAbstractButton>
#include <QApplication>
#include <QInputEvent>
#include <cstdint>
#include <optional>
#include <utility>

namespace qelora::measurements {

/// The clicks on a button that switches an output on and off. "Off" always counts. But whoever double-clicks it, or
/// clicks again and again, does not want the output on again. That goes by when the user clicked: a busy program may
/// hear of the second click much later.
class SwitchClicks : public QObject {
 public:
  explicit SwitchClicks(QAbstractButton& button) { button.installEventFilter(this); }

  /// To be called for each click.
  bool Counts(bool switches_on) {
    const std::optional<std::int64_t> last_ms = std::exchange(click_ms_, input_ms_);
    return !switches_on || !last_ms || !input_ms_ || *input_ms_ - *last_ms >= QApplication::doubleClickInterval();
  }

  bool eventFilter(QObject*, QEvent* event) override {
    if (!event->isInputEvent()) return false;
    input_ms_ = static_cast<std::int64_t>(static_cast<QInputEvent*>(event)->timestamp());
    QMetaObject::invokeMethod(
        this, [this] { input_ms_.reset(); }, Qt::QueuedConnection);
    return false;
  }

 private:
  /// The time of the event by mouse or key that the button is handling. A press by an assistive program has none.
  std::optional<std::int64_t> input_ms_;
  std::optional<std::int64_t> click_ms_;
};

}  // namespace qelora::measurements
