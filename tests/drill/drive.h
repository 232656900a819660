#pragma once

#include <QByteArray>
#include <QStringList>
#include <cstdint>

#include "support/rig.h"

namespace qelora::drill {

/// What the traces of the output show.
struct DriveFindings {
  std::int64_t frames = 0;  ///< That were not silent.
  QStringList faults;
};

/// The signal at the stand's output, each frame of which says for which moment it was written, and its judge.
class Drive {
 public:
  /// Gives a module the output, with a lap shorter than the longest hold-up of the server, and a trace.
  static test::RigModule WithOutput(test::RigModule module);

  /// Has `client_peer`, which holds the output, play the signal.
  static QByteArray PlayCommand();

  explicit Drive(const test::RigModule& module) : module_(module) {}

  /// Each new host begins the trace anew. Call this while one runs, at least once for each: it keeps hold of that
  /// host's trace, and judges the one before.
  void FollowHost();
  /// When the last host has ended.
  DriveFindings Finish();

 private:
  void JudgeKeptTrace();

  const test::RigModule module_;
  DriveFindings findings_;
};

}  // namespace qelora::drill
