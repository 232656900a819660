#pragma once

#include <vector>

#include "activex/unit/unit_messages.h"
#include "measurements/psucontrol/worker.h"

namespace qelora::psucontrol {

/// What a host's command asks of the supply; empty when it asks nothing.
Command CommandOf(const unit::UnitCommand& command);

/// The 17 values that a host gets: the readings, then the state.
std::vector<float> ReportOf(const Snapshot& snapshot);

}  // namespace qelora::psucontrol
