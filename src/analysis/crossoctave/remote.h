#pragma once

#include <span>
#include <vector>

#include "activex/unit/unit_messages.h"
#include "analysis/crossoctave/result.h"
#include "analysis/crossoctave/settings.h"

/// What a unit host can ask of the program. See docs/programs/crossoctave.md.
namespace qelora::crossoctave {

enum class Command {
  kFirstChannel = 0,
  kSecondChannel = 1,
  kAveragingTime = 2,
  kSendBandCount = 4,
  kSendAll = 5,
  kSendFrequencies = 6,
  kSendLevels = 7,
  kSendRealPart = 8,
  kSendImaginaryPart = 9,
  kSendNothing = 10,
  kFraction = 11,
  kYScale = 12,
  kRealGraph = 13,
  kImaginaryGraph = 14,
  kPhaseGraph = 15,
  kCoherenceGraph = 16,
  kSave = 17,
  kStop = 127,
  kStart = 255,
};

/// Writes a command into settings that are yet to be validated. False when it is no change of settings.
bool ChangeSettings(const unit::UnitCommand& command, Settings& settings);

/// What the host gets with each result after one of the `kSend` commands; empty for nothing.
std::vector<float> Answer(Command request, std::span<const double> frequencies_hz, const Result& result,
                          const Presentation& presentation);

}  // namespace qelora::crossoctave
