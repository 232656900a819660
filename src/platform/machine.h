#pragma once

#include <QString>

namespace qelora::platform {

QString ComputerName();
QString UserName();

/// Distribution, kernel and word size, such as "Debian GNU/Linux 12 (bookworm) (kernel 6.1.0), 64-bit".
QString OperatingSystem();

/// Asks the system to restart; with QELORA_DRY_RUN set the request is only journalled. False when it was refused.
bool RestartComputer();

}  // namespace qelora::platform
