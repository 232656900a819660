#pragma once

#include <QString>
#include <cstdint>

namespace qelora::platform {

QString ComputerName();
QString UserName();

/// Distribution, kernel and word size, such as "Debian GNU/Linux 12 (bookworm) (kernel 6.1.0), 64-bit".
QString OperatingSystem();

/// Asks the system to restart; with QELORA_DRY_RUN set the request is only journalled. False when it was refused.
bool RestartComputer();

/// Sets the computer's clock to 290 ms after that second (since 1970), about as long as a receiver takes to tell it.
/// With QELORA_DRY_RUN set the time is only journalled. False when the program lacks the right.
bool SetComputerClock(std::int64_t second);

}  // namespace qelora::platform
