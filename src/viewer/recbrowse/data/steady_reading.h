#pragma once

#include <QStringList>
#include <functional>

namespace qelora::recbrowse {

/// Calls `read`, which opens and reads these files, until none has been written at the same time: what was read would
/// be half old and half new, without any error. Lines or samples that are merely added, as to a log, do no harm. False
/// when another program keeps writing.
[[nodiscard]] bool ReadSteadily(const QStringList& paths, const std::function<void()>& read);

}  // namespace qelora::recbrowse
