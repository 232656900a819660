#pragma once

#include <vector>

#include "activex/unit/unit_messages.h"
#include "analysis/histview/settings.h"

/// What the program and its unit host say to each other.
namespace qelora::histview {

inline constexpr int kSaveCommand = 10;
inline constexpr int kPauseCommand = 127;
inline constexpr int kRunCommand = 255;

/// False for a command that is not about the settings. The result needs validating.
bool ChangeSettings(const unit::UnitCommand& command, const frame::ChannelInfo& measured, Settings& settings);

/// The abscissae, the histogram, the laws that are on, and the figures.
std::vector<unit::UnitResult> HostResults(const Distribution& result);

}  // namespace qelora::histview
