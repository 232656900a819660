#pragma once

#include <QString>
#include <cstdint>
#include <memory>

#include "support/process.h"

namespace qelora::test {

/// The reason to give when a test is skipped.
inline constexpr char kNoUaClient[] = "the OPC UA client is not installed: scripts/test does that";

/// A stock OPC UA client in a process of its own. Tests drive it in JavaScript, with what client.js offers.
class UaClient {
 public:
  /// Under CI it counts as installed, so that its absence fails.
  static bool IsInstalled();

  /// Connects to that port on loopback, and opens `session`. `options` is an object for the client's constructor.
  explicit UaClient(std::uint16_t port, const QString& options = "{}");

  /// Runs the body of an async function, and returns its result as text; that of an exception begins with "Error".
  QString Run(const QString& code);

 private:
  std::unique_ptr<Process> process_;
};

}  // namespace qelora::test
