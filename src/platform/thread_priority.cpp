#include "platform/thread_priority.h"

#include <sys/resource.h>
#include <unistd.h>

namespace qelora::platform {

void RaiseThreadPriority() {
  constexpr int kAboveNormal = -5;
  ::setpriority(PRIO_PROCESS, ::gettid(), kAboveNormal);
}

}  // namespace qelora::platform
