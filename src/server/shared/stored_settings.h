#pragma once

#include "formats/devices_config.h"
#include "qxadc/device_info.h"

namespace qelora::server {

/// Gives a module's block what its element of devices.cfg says, but for the digital lines: programs drive those.
void StoreSettings(const formats::DeviceConfig& device, qxadc::DeviceInfoBlock& block);

}  // namespace qelora::server
