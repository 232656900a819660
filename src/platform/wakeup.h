#pragma once

#include <QSocketNotifier>
#include <functional>

#include "platform/file_descriptor.h"

namespace qelora::platform {

/// Lets any thread have a function called by the event loop of the thread that made this object.
/// Several rings before the loop gets to it make one call.
class Wakeup {
 public:
  explicit Wakeup(std::function<void()> call);

  /// Never waits, and may also be called from a signal handler.
  void Ring() const;

 private:
  FileDescriptor counter_;
  QSocketNotifier notifier_;
};

}  // namespace qelora::platform
