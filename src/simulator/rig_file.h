#pragma once

#include <QByteArray>

#include "simulator/json_node.h"
#include "simulator/rig.h"

namespace qelora::simulator {

/// The modules of a rig file. Throws a `RigError` that names the key at fault.
Rig ParseRig(const QByteArray& json);

}  // namespace qelora::simulator
