#include "platform/wakeup.h"

#include <sys/eventfd.h>

namespace qelora::platform {

Wakeup::Wakeup(std::function<void()> call)
    : counter_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)), notifier_(counter_.Get(), QSocketNotifier::Read) {
  QObject::connect(&notifier_, &QSocketNotifier::activated, [this, call = std::move(call)] {
    eventfd_t rings = 0;
    if (::eventfd_read(counter_.Get(), &rings) == 0) call();
  });
}

void Wakeup::Ring() const {
  ::eventfd_write(counter_.Get(), 1);
}

}  // namespace qelora::platform
