#pragma once

#include <QString>
#include <chrono>
#include <optional>

#include "platform/window.h"
#include "server/shared/shared_state.h"

namespace qelora::dataport {

/// Where the server's program is looked for.
QString ServerProgramPath();

/// Sees to it, for one connecting client, that a server comes up. Of all the clients that wait only one starts it, and
/// another takes over if that one dies or is stopped.
class ServerStarter {
 public:
  ServerStarter(const server::SharedState& state, platform::WindowId client);
  /// Gives up the start if it is this client's and still under way.
  ~ServerStarter();

  /// A server runs and has not been asked to close. Call it under the table lock.
  bool IsServerReady() const;

  /// A stopped client keeps a lock, without which a server can neither come up nor end.
  bool IsServerHeldUp() const;

  /// Call it repeatedly while waiting. False when the server cannot be started.
  bool StartIfNobodyDoes();

 private:
  bool ClaimStart();
  bool Launch();

  const server::SharedState& state_;
  const platform::WindowId client_;
  std::optional<qint64> launched_process_;
  int launches_ = 0;
  std::chrono::steady_clock::time_point next_launch_;
  std::chrono::steady_clock::time_point serverless_since_ = std::chrono::steady_clock::now();
};

}  // namespace qelora::dataport
