#pragma once

#include <vector>

#include "activex/unit/unit_messages.h"
#include "measurements/psucontrol/psu_device.h"

namespace qelora::psucontrol {

/// What a host's command asks of the supply, if anything.
std::optional<Wish> WishOf(const unit::UnitCommand& command);

/// The 17 values that a host gets: the readings, then the state.
std::vector<float> ReportOf(const Snapshot& snapshot);

}  // namespace qelora::psucontrol
