#pragma once

#include <QString>

namespace qelora::platform {

/// The message that `ReplaceFile` could not write this file, with the system's reason. That is known until another file
/// fails.
QString SaveFailure(const QString& path);

}  // namespace qelora::platform
