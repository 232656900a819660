#pragma once

#include <QString>

#include "devices/devhub/converter/pending_edits.h"
#include "devices/devhub/converter/unsaved_settings.h"
#include "devices/devhub/model/factory.h"
#include "formats/devices_config.h"

namespace qelora::devhub {

/// A module as devices.cfg is to describe it, where `file` is what that holds now. Empty when it cannot be asked.
std::optional<formats::DeviceConfig> describe_module(const object& node, std::span<const formats::DeviceConfig> file);

/// Merges the tree's modules and their inputs into devices.cfg, and what the user has changed of modules that are away.
/// `known` tells what such modules were like then, for those that the file does not have. False when the file could not
/// be saved.
[[nodiscard]] bool write_devices_cfg(const QString& path, const factory& nodes, converter::PendingEdits& edits,
                                     converter::UnsavedSettings& unsaved,
                                     std::span<const formats::DeviceConfig> known = {});

}  // namespace qelora::devhub
