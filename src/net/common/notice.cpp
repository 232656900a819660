#include "net/common/notice.h"

#include <QTimer>

namespace qelora::net {
namespace {

constexpr std::chrono::milliseconds kNoticePause{50};

}  // namespace

Notice::Notice(QObject* window, std::function<void()> show)
    : state_(std::make_shared<State>(window, std::move(show))) {}

void Notice::Raise() const {
  if (state_->is_pending.exchange(true)) return;
  const auto show = [state = state_] {
    state->is_pending = false;
    state->show();
  };
  QMetaObject::invokeMethod(
      state_->window, [window = state_->window, show] { QTimer::singleShot(kNoticePause, window, show); },
      Qt::QueuedConnection);
}

}  // namespace qelora::net
