#pragma once

#include <optional>
#include <span>

#include "activex/unit/unit_messages.h"
#include "analysis/octavespec/levels.h"
#include "analysis/octavespec/settings.h"

/// What a unit host can ask; see docs/programs/octavespec.md.
namespace qelora::octavespec {

enum class Command {
  kChannel = 0,
  kAveragingTime = 1,
  kInterval = 2,
  kSendBandCount = 3,
  kSendCurves = 4,
  kSendNothing = 5,
  kSendFrequencies = 6,
  kYScale = 7,
  kFraction = 8,
  kRepresentation = 9,
  kMaximumCurve = 10,
  kMinimumCurve = 11,
  kAverageCurve = 12,
  kSave = 13,
  kIntegration = 14,
  kStop = 127,
  kStart = 255,
};

/// Writes a command into settings that are yet to be validated. False when it is no change of settings.
bool ChangeSettings(const unit::UnitCommand& command, Settings& settings);

/// Whether the command starts the analysis, and with it a new interval of the collected curves.
bool Starts(Command command);

/// What the host gets with each result after one of the `kSend` commands.
std::optional<unit::UnitResult> Answer(Command request, std::span<const double> frequencies_hz, const Result& result);

}  // namespace qelora::octavespec
