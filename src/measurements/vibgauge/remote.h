#pragma once

#include "activex/unit/unit_messages.h"
#include "measurements/vibgauge/settings.h"

namespace qelora::vibgauge {

/// Writes the value of a host's command into its field. False for a command that is not the vibration meter's own, and
/// for those of the protection in the multi-channel mode.
bool SetField(Settings& settings, const unit::UnitCommand& command, bool multi_channel);

}  // namespace qelora::vibgauge
