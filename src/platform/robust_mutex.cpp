#include "platform/robust_mutex.h"

#include <linux/futex.h>

#include <cerrno>

namespace qelora::platform {

using namespace std::chrono_literals;

void RobustMutex::Initialize() {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
  pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
  pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
  pthread_mutex_init(&mutex_, &attributes);
  pthread_mutexattr_destroy(&attributes);
}

void RobustMutex::lock() {
  IsTaken(pthread_mutex_lock(&mutex_));
}

bool RobustMutex::try_lock() {
  return IsTaken(pthread_mutex_trylock(&mutex_));
}

bool RobustMutex::try_lock_for(std::chrono::milliseconds timeout) {
  const std::chrono::nanoseconds end = std::chrono::steady_clock::now().time_since_epoch() + timeout;
  const timespec deadline{.tv_sec = end / 1s, .tv_nsec = (end % 1s).count()};
  return IsTaken(pthread_mutex_clocklock(&mutex_, CLOCK_MONOTONIC, &deadline));
}

void RobustMutex::unlock() {
  pthread_mutex_unlock(&mutex_);
}

int RobustMutex::Holder() const {
  // The kernel finds a dead holder's mutexes by this word.
  return __atomic_load_n(&mutex_.__data.__lock, __ATOMIC_RELAXED) & FUTEX_TID_MASK;
}

bool RobustMutex::IsTaken(int result) {
  if (result == EOWNERDEAD) pthread_mutex_consistent(&mutex_);
  return result == 0 || result == EOWNERDEAD;
}

}  // namespace qelora::platform
