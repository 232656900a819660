#pragma once

#include "formats/devices_config.h"
#include "support/rig.h"

/// The stored settings of a rig's modules. Make the rig first, and start the server afterwards.
namespace qelora::test {

/// The settings that leave the first module of a type as the rig made it.
formats::DeviceConfig DeviceAsItIs(int inputs, int serial = 4242, int type = 15);
void SaveDevicesConfig(const formats::DeviceConfig& device);

/// This module's inputs begin with those of all others that share the signal, as of modules on one cable. A rig's
/// signals count from each start, so only such modules are in line to the sample.
void ShareStartSignal(const RigModule& module);

/// Gives a module's inputs sensors of this unit, named "Sensor 1" and so on.
void SaveSensors(int inputs, const QString& unit, double volts_per_unit, int serial = 4242, int type = 15);

}  // namespace qelora::test
