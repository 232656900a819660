#pragma once

#include <span>

#include "analysis/octavespec/levels.h"
#include "analysis/octavespec/settings.h"

namespace qelora::octavespec {

struct ResultTable {
  const Settings& settings;
  const frame::ChannelInfo& channel;
  QString level_unit;
  std::span<const double> frequencies_hz;
  const Result& result;
  /// Empty when there is none.
  std::span<const float> norm;
};

/// False when the file could not be written.
[[nodiscard]] bool WriteResultTable(const QString& path, const ResultTable& table);

}  // namespace qelora::octavespec
