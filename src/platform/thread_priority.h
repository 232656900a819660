#pragma once

namespace qelora::platform {

/// For threads that must keep up with the hardware however busy the computer is: this one, and those that it starts
/// from now on, run before all ordinary work. They have to sleep most of the time. Without the right to that (the
/// administrator has it, and users with an `rtprio` limit) it changes nothing.
void RaiseThreadPriority();

}  // namespace qelora::platform
