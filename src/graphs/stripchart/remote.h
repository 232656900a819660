#pragma once

#include <vector>

#include "activex/unit/unit_messages.h"
#include "graphs/stripchart/history.h"
#include "graphs/stripchart/settings.h"

namespace qelora::stripchart {

enum class Command {
  kRowCount = 0,
  kChooseRow = 1,
  kRowKind = 2,
  kRowChannel = 3,
  kTimeUnit = 4,
  kInterval = 5,
  kRelativeTime = 6,
  kAxisShift = 7,
  kAxisPosition = 8,
  kWindow = 9,
  kShowTable = 10,
  kFileMode = 11,
  kUnitPoints = 12,
  kReferenceFrequency = 13,
  kWriteFile = 14,
  kFileBase = 15,
  kExportMode = 16,
  kStop = 127,
  kStart = 255,
};

/// What a unit host has chosen besides the settings.
class Remote {
 public:
  /// False when the command has changed no setting. The result needs validating.
  bool Obey(const unit::UnitCommand& command, Settings& settings);

  /// What the host gets now and again; empty for nothing.
  std::vector<float> Export(const Settings& settings, const History& history) const;

 private:
  enum class ExportMode { kNothing = 0, kValue = 1, kPointCount = 2, kZeros = 4 };

  int row_ = 0;
  ExportMode export_mode_ = ExportMode::kNothing;
};

}  // namespace qelora::stripchart
