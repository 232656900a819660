#pragma once

#include <span>
#include <vector>

#include "activex/unit/unit_messages.h"
#include "analysis/crossspec/floating_windows.h"
#include "analysis/crossspec/settings.h"

/// What a unit host can ask of the program. See docs/programs/crossspec.md.
namespace qelora::crossspec {

enum class Command {
  kFirstChannel = 0,
  kSecondChannel = 1,
  kRange = 2,
  kAveragingTime = 3,
  kTransform = 4,
  kWindow = 5,
  kIntegration = 6,
  kAveraging = 7,
  kBlockLength = 8,
  kSendLineCount = 9,
  kSendFrequencies = 10,
  kSendModulus = 11,
  kSendAll = 12,
  kSendNothing = 13,
  kRealGraph = 14,
  kImaginaryGraph = 15,
  kPhaseGraph = 16,
  kCoherenceGraph = 17,
  kResponseGraph = 18,
  kSave = 19,
  kStop = 127,
  kStart = 255,
};

/// Writes a command into settings that are yet to be validated. False when it is no change of settings.
bool ChangeSettings(const unit::UnitCommand& command, Settings& settings);

/// What the host gets with each average after one of the `kSend` commands.
std::vector<unit::UnitResult> Answer(Command request, const analysis::CrossSpectrum& spectrum,
                                     std::span<const double> frequencies_hz, const FloatingWindows& windows);

}  // namespace qelora::crossspec
