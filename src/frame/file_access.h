#pragma once

#include <QString>

namespace qelora::frame {

/// 0 when the file can be read and written, or created; else the system's error number. It leaves no file behind.
int CheckFileAccess(const QString& path);

}  // namespace qelora::frame
