#pragma once

#include <QString>
#include <span>

#include "analysis/narrowspec/worker.h"
#include "formats/dtu_writer.h"

namespace qelora::narrowspec {

/// What a result file records; see docs/programs/narrowspec.md.
struct ResultTable {
  QString channel;
  QString comment;
  const Measurement& measurement;
  double noise_bandwidth_hz;
  formats::DtuGraphHeader graph;
  const Snapshot& snapshot;
  /// Empty when none is shown.
  std::span<const float> norm;
};

/// False when the file could not be written.
[[nodiscard]] bool WriteResultTable(const QString& path, const ResultTable& table);

}  // namespace qelora::narrowspec
