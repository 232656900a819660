#pragma once

#include <pthread.h>

namespace qelora::platform {

/// A recursive mutex that lives in shared memory and passes on when its holder dies. For std::scoped_lock.
class RobustMutex {
 public:
  /// Once, by whoever makes the memory anew.
  void Initialize();

  void lock();
  bool try_lock();
  void unlock();

 private:
  pthread_mutex_t mutex_;
};

}  // namespace qelora::platform
