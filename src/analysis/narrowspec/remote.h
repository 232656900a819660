#pragma once

#include <optional>
#include <vector>

#include "activex/unit/unit_messages.h"
#include "analysis/common/frequency_curve.h"
#include "analysis/narrowspec/worker.h"

/// What a unit host can ask; see docs/programs/narrowspec.md.
namespace qelora::narrowspec {

enum class Command {
  kChannel = 0,
  kDecade = 1,
  kApply = 2,
  kAveragingTime = 3,
  kRepresentation = 4,
  kSendLength = 5,
  kSendFrequencies = 6,
  kSendSpectrum = 7,
  kLength = 8,
  kMedianFilter = 9,
  kTransform = 10,
  kWindow = 11,
  kSendNothing = 12,
  kIntegration = 13,
  kYScale = 14,
  kShowNorm = 15,
  kHideNorm = 16,
  kFirstChannel = 17,
  kCursor = 18,
  kSendCurves = 19,
  kMaximumCurve = 20,
  kAverageCurve = 21,
  kInterval = 22,
  kSave = 23,
  kViewBottom = 24,
  kViewHeight = 25,
  kStop = 127,
  kStart = 255,
};

/// What becomes of the measurement after a command has changed the settings.
enum class AfterChange { kGoOn, kRestartIfRunning, kStart };

/// Writes a command into settings that are yet to be validated. Empty when it is no change of settings.
std::optional<AfterChange> ChangeSettings(const unit::UnitCommand& command, Settings& settings);

/// What the host gets with each snapshot after one of the `kSend` commands.
std::vector<unit::UnitResult> Answer(Command request, const SpectrumPlan& plan, const Snapshot& snapshot);

/// The norm of `kShowNorm`, whose levels are those of the present lines.
analysis::FrequencyCurve NormFromLevels(std::span<const float> levels, const SpectrumPlan& plan);

}  // namespace qelora::narrowspec
