#include "platform/close_request.h"

#include <QPointer>
#include <cerrno>
#include <csignal>

#include "platform/wakeup.h"

namespace qelora::platform {
namespace {

QPointer<CloseRequest> listener;

/// Never destroyed: the signal handler may run on any thread until the process ends.
const Wakeup& Requests() {
  static const Wakeup& wakeup = *new Wakeup([] {
    if (listener) emit listener->Requested();
  });
  return wakeup;
}

void OnSignal(int) {
  const int error = errno;
  Requests().Ring();
  errno = error;
}

bool IsIgnored(int signal) {
  struct sigaction action {};
  return ::sigaction(signal, nullptr, &action) == 0 && action.sa_handler == SIG_IGN;
}

}  // namespace

CloseRequest::CloseRequest(QObject* parent) : QObject(parent) {
  listener = this;
  Requests();  // Made now, as the handler must not allocate.

  struct sigaction action {};
  action.sa_handler = OnSignal;
  action.sa_flags = SA_RESTART;
  ::sigaction(SIGTERM, &action, nullptr);
  ::sigaction(SIGINT, &action, nullptr);
  if (!IsIgnored(SIGHUP)) ::sigaction(SIGHUP, &action, nullptr);
  std::signal(SIGPIPE, SIG_IGN);
}

}  // namespace qelora::platform
