#pragma once

#include <QByteArray>
#include <QStringList>
#include <cstdint>
#include <numbers>

#include "support/trace.h"

namespace qelora::drill {

/// What the traces of the output show.
struct DriveFindings {
  std::int64_t frames = 0;  ///< That were not silent.
  QStringList faults;
};

/// The signal of `client_peer`, each frame of which says for which moment it was written, and its judge.
class Drive {
 public:
  /// RMS.
  static const double kLevelV;
  /// Of a saw-tooth from 0 to its peak.
  static constexpr double kCrestFactor = std::numbers::sqrt3;

  /// Gives a module the output, with a lap shorter than the longest hold-up of the server, and a trace.
  static test::RigModule WithOutput(test::RigModule module);

  /// Has `client_peer`, which holds the output, play the signal.
  static QByteArray PlayCommand();

  void Judge(const test::Trace& trace);
  const DriveFindings& Findings() const { return findings_; }

 private:
  DriveFindings findings_;
};

}  // namespace qelora::drill
