#pragma once

#include <QString>

namespace qelora::platform {

/// Whether somebody holds the `NamedMutex` of this name. It takes no lock, so it never makes a `TryLock` fail.
bool IsMutexHeld(const QString& name);

}  // namespace qelora::platform
