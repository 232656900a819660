#include "platform/thread_priority.h"

#include <sched.h>

namespace qelora::platform {

void RaiseThreadPriority() {
  // A nice value would count only among the threads of one session, and programs that are started detached have one
  // each.
  const sched_param lowest{.sched_priority = ::sched_get_priority_min(SCHED_RR)};
  ::sched_setscheduler(0, SCHED_RR, &lowest);
}

}  // namespace qelora::platform
