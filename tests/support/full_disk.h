#pragma once

#include <sys/resource.h>

#include <QScopeGuard>
#include <csignal>

namespace qelora::test {

/// While the result lives, no file of this process grows beyond so many bytes. The write that would is cut, and the
/// next one fails, as on a disk that becomes full.
[[nodiscard]] inline auto LimitFileSize(rlim_t bytes) {
  rlimit usual{};
  ::getrlimit(RLIMIT_FSIZE, &usual);
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  const rlimit full{bytes, usual.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &full);
  return qScopeGuard([=] {
    ::setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
  });
}

}  // namespace qelora::test
