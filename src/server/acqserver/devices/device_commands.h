#pragma once

#include <optional>

#include "server/acqserver/devices/module.h"

namespace qelora::acqserver {

/// Journals how the device's clock compares with the computer's, and sets it. Returns whether the device took the time.
bool ClockCheck(DeviceAddress device);

/// Asks a module of type 12 about its selected sensor channel. Empty when it does not tell.
std::optional<qxadc::SensorChannel> ReadSensor(DeviceAddress device);

}  // namespace qelora::acqserver
