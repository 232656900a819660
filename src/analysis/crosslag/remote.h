#pragma once

#include <optional>
#include <vector>

#include "activex/unit/unit.h"
#include "analysis/crosslag/description.h"

/// What the program and its unit host say to each other.
namespace qelora::crosslag {

inline constexpr int kSaveCommand = 16;
inline constexpr int kStopCommand = 127;
inline constexpr int kStartCommand = 255;

/// What follows every average. A kind is asked for by the command of its number.
enum class ResultKind { kNothing = 0, kCount = 7, kAxis, kLevel, kEnvelope };

/// False for a command that is not about the settings. The result needs validating.
bool ChangeSettings(const unit::UnitCommand& command, const frame::ChannelList& channels, Settings& settings);
/// Empty for a command that leaves the kind alone.
std::optional<ResultKind> AskedKind(const unit::UnitCommand& command);
/// Empty for `kNothing`.
std::vector<float> HostResult(ResultKind kind, const Description& measured, const Correlation& curves);

}  // namespace qelora::crosslag
