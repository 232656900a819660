#pragma once

#include "activex/unit/unit_messages.h"
#include "analysis/modalscope/settings.h"

namespace qelora::modalscope {

/// The unit host's commands that change no setting.
enum Command { kWriteWaveform = 15, kStop = 127, kStart = 255 };

/// The kinds of results that the host gets.
enum ResultKind { kFigures, kReferenceCurve, kMeasuredCurve, kTimeAxis };

/// False for a command that is no setting. The result needs validating.
bool ChangeSettings(const unit::UnitCommand& command, Settings& settings);

}  // namespace qelora::modalscope
