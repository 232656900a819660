#pragma once

#include <QString>

#include "devices/devhub/converter/pending_edits.h"
#include "devices/devhub/model/factory.h"

namespace qelora::devhub {

/// Merges the tree's modules and their inputs into devices.cfg, and the edits of modules that are away. A module that
/// cannot be asked keeps its stored settings, and is left out when it has none. False when the file could not be saved.
[[nodiscard]] bool write_devices_cfg(const QString& path, const factory& nodes, converter::PendingEdits& edits);

}  // namespace qelora::devhub
