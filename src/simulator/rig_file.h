#pragma once

#include <QByteArray>

#include "simulator/json_node.h"
#include "simulator/rig.h"

namespace qelora::simulator {

/// The modules of a rig file, whose relative paths start at `folder`. Throws a `RigError` that names the key at fault.
Rig ParseRig(const QByteArray& json, const QString& folder = ".");

}  // namespace qelora::simulator
