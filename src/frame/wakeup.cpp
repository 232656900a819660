#include "frame/wakeup.h"

#include <sys/eventfd.h>
#include <unistd.h>

namespace qelora::frame {

Wakeup::Wakeup(std::function<void()> call)
    : descriptor_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)), notifier_(descriptor_, QSocketNotifier::Read) {
  QObject::connect(&notifier_, &QSocketNotifier::activated, [this, call = std::move(call)] {
    eventfd_t rings = 0;
    if (eventfd_read(descriptor_, &rings) == 0) call();
  });
}

Wakeup::~Wakeup() {
  notifier_.setEnabled(false);
  close(descriptor_);
}

void Wakeup::Ring() const {
  eventfd_write(descriptor_, 1);
}

}  // namespace qelora::frame
