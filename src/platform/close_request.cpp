#include "platform/close_request.h"

#include <sys/eventfd.h>

#include <QSocketNotifier>
#include <cerrno>
#include <csignal>

namespace qelora::platform {
namespace {

/// Never closed: the handler may run on any thread until the process ends.
int RequestCounter() {
  static const int descriptor = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  return descriptor;
}

void OnSignal(int) {
  const int error = errno;
  ::eventfd_write(RequestCounter(), 1);
  errno = error;
}

}  // namespace

CloseRequest::CloseRequest(QObject* parent) : QObject(parent) {
  auto* const notifier = new QSocketNotifier(RequestCounter(), QSocketNotifier::Read, this);
  connect(notifier, &QSocketNotifier::activated, this, [this] {
    eventfd_t requests = 0;
    if (::eventfd_read(RequestCounter(), &requests) == 0) emit Requested();
  });

  struct sigaction action {};
  action.sa_handler = OnSignal;
  action.sa_flags = SA_RESTART;
  ::sigaction(SIGTERM, &action, nullptr);
  ::sigaction(SIGINT, &action, nullptr);
}

}  // namespace qelora::platform
