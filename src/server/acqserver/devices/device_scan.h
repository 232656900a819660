#pragma once

#include <span>
#include <stop_token>

#include "server/acqserver/devices/module.h"

namespace qelora::acqserver {

/// Opens every module that answers, journals it and sets its clock. Takes at most 50 of each side.
Modules OpenDevices();

/// Gives up the modules and their rings.
void CloseDevices(Modules& modules);

/// Whether a working module answers that is not among `known`. Types below 8 are not probed.
bool FindsNewDevice(std::span<const DeviceAddress> known, const std::stop_token& stop);

}  // namespace qelora::acqserver
