#pragma once

#include <QString>

#include "sync/clockview/time_tree.h"

namespace qelora::clockview {

/// The picture file of a server, a computer or a device. A program's channels get its own icon, if it has one.
QString IconPath(const Node& node);

}  // namespace qelora::clockview
