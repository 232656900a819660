#pragma once

#include <atomic>
#include <functional>
#include <memory>

class QObject;

namespace qelora::net {

/// Has the window show something new, however often a peer causes it: at most one call is on its way, and the next
/// comes 50 ms later. A thread that told the window of each change could freeze it and fill the memory.
class Notice {
 public:
  /// `show` runs on the thread of `window`, and not after its end.
  Notice(QObject* window, std::function<void()> show);

  /// From any thread, while the window lives.
  void Raise() const;

 private:
  struct State {
    QObject* window;
    std::function<void()> show;
    std::atomic<bool> is_pending = false;
  };
  std::shared_ptr<State> state_;
};

}  // namespace qelora::net
