#pragma once

#include <span>

#include "activex/unit/unit.h"
#include "analysis/crossspec/floating_windows.h"
#include "analysis/crossspec/settings.h"

/// What a unit host can ask of the program. See docs/programs/crossspec.md.
namespace qelora::crossspec {

enum RemoteCode {
  kSetFirstChannel = 0,
  kSetSecondChannel = 1,
  kSetRange = 2,
  kSetAveragingTime = 3,
  kSetTransform = 4,
  kSetWindow = 5,
  kSetIntegration = 6,
  kSetAveraging = 7,
  kSetBlockLength = 8,
  kSendLineCount = 9,
  kSendFrequencies = 10,
  kSendModulus = 11,
  kSendAll = 12,
  kSendNothing = 13,
  kOpenRealGraph = 14,
  kOpenImaginaryGraph = 15,
  kOpenPhaseGraph = 16,
  kOpenCoherenceGraph = 17,
  kOpenResponseGraph = 18,
  kWriteResultFile = 19,
  kStop = 127,
  kStart = 255,
};

/// Carries out a command that sets a parameter; the validator does the rest. False for any other command.
bool SetParameter(Settings& settings, const unit::UnitCommand& command);

/// Hands the host what it last asked for, with one of the codes `kSendLineCount` to `kSendNothing`.
void AnswerUnitRequest(unit::CDUnit& unit, RemoteCode request, const analysis::CrossSpectrum& spectrum,
                       std::span<const double> frequencies_hz, const FloatingWindows& windows);

}  // namespace qelora::crossspec
