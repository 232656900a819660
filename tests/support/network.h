#pragma once

#include <QString>
#include <QStringList>

#include "support/process.h"

/// Network namespaces, for tests that need a fixed port or a privilege.
namespace qelora::test {

/// The reason to give when a test is skipped.
inline constexpr char kNoOwnNetwork[] = "this user may not make a network namespace";

inline bool CanHaveOwnNetwork() {
  return Process("/usr/bin/unshare", {"-rn", "true"}).WaitForExit() == 0;
}

/// The arguments of /usr/bin/unshare that run a command as the administrator of a new network, with only loopback.
inline QStringList InOwnNetwork(const QStringList& command) {
  return QStringList{"-rn", "sh", "-c", R"(PATH=$PATH:/usr/sbin; ip link set lo up && exec "$@")", "sh"} + command;
}

}  // namespace qelora::test
