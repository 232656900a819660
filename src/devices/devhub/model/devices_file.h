#pragma once

#include <QString>

#include "devices/devhub/converter/unsaved_settings.h"
#include "devices/devhub/model/factory.h"
#include "formats/devices_config.h"

namespace qelora::devhub {

/// A module as it is now. Empty when it cannot be asked.
std::optional<formats::DeviceConfig> describe_module(const object& node);

/// Lays what is unsaved over what devices.cfg says now. The tree's modules and inputs that it does not have are added
/// as they are, and the `known` ones as they were then. False when the file could not be saved.
[[nodiscard]] bool write_devices_cfg(const QString& path, const factory& nodes, converter::UnsavedSettings& unsaved,
                                     std::span<const formats::DeviceConfig> known = {});

}  // namespace qelora::devhub
