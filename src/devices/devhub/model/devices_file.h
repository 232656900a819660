#pragma once

#include <QString>

#include "devices/devhub/converter/pending_edits.h"
#include "devices/devhub/model/factory.h"
#include "formats/devices_config.h"

namespace qelora::devhub {

/// A module as devices.cfg is to describe it, where `file` is what that holds now. Empty when it cannot be asked.
std::optional<formats::DeviceConfig> describe_module(const object& node, std::span<const formats::DeviceConfig> file);

/// Merges the tree's modules and their inputs into devices.cfg, and the edits of modules that are away. `known` tells
/// what such modules were like when they were edited, which is newer than the file. False when the file could not be
/// saved.
[[nodiscard]] bool write_devices_cfg(const QString& path, const factory& nodes, converter::PendingEdits& edits,
                                     std::span<const formats::DeviceConfig> known = {});

}  // namespace qelora::devhub
