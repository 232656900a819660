#pragma once

#include <QSocketNotifier>
#include <functional>

namespace qelora::frame {

/// Lets any thread have a function called by the event loop of the thread that made this object.
/// Several rings before the loop gets to it make one call.
class Wakeup {
 public:
  explicit Wakeup(std::function<void()> call);
  ~Wakeup();

  void Ring() const;

 private:
  int descriptor_;
  QSocketNotifier notifier_;
};

}  // namespace qelora::frame
