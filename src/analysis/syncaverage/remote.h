#pragma once

#include "activex/unit/unit.h"
#include "analysis/syncaverage/settings.h"

/// What the program and its unit host say to each other.
namespace qelora::syncaverage {

inline constexpr int kExportCommand = 22;
inline constexpr int kStopCommand = 127;
inline constexpr int kStartCommand = 255;

enum ResultKind { kPeriodResult, kOrdersResult, kSpeedResult };

/// False for a command that is not about the settings. The result needs validating.
bool ChangeSettings(const unit::UnitCommand& command, Settings& settings);

}  // namespace qelora::syncaverage
