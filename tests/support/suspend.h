#pragma once

#include <QtGlobal>

namespace qelora::test {

/// SIGSTOP; returns when every thread of the process stands still, which on a loaded machine is much later than kill
/// returns. Does not run the event loop. False when the process has ended or never stops.
[[nodiscard]] bool Suspend(qint64 process);

/// The same for a process that stops itself.
[[nodiscard]] bool WaitUntilStopped(qint64 process);

}  // namespace qelora::test
