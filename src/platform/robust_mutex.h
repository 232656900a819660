#pragma once

#include <pthread.h>

#include <chrono>

namespace qelora::platform {

/// A recursive mutex that lives in shared memory and passes on when its holder dies. For std::scoped_lock.
class RobustMutex {
 public:
  /// Once, by whoever makes the memory anew.
  void Initialize();

  void lock();
  bool try_lock();
  bool try_lock_for(std::chrono::milliseconds timeout);
  void unlock();

  /// The thread that holds it at this moment, by the system's number; 0 when none does.
  int Holder() const;

 private:
  bool IsTaken(int result);

  pthread_mutex_t mutex_;
};

}  // namespace qelora::platform
