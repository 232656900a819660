#pragma once

namespace qelora::platform {

/// Lets the calling thread, and those that it starts, run before the ordinary ones on a busy machine. Without the
/// privilege for that it changes nothing.
void RaiseThreadPriority();

}  // namespace qelora::platform
