#pragma once

#include <QString>

namespace qelora::platform {

/// The system's reason why the last `ReplaceFile` that failed, on any thread, did so, if that was for this path.
/// Otherwise empty.
QString SaveProblem(const QString& path);

}  // namespace qelora::platform
