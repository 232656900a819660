// Part of every program of the preset "tsan".
//
// QProcess starts its child in the parent's memory. The sanitizer takes that for a fork and turns itself off in the
// child, and so in the parent too. This gives the child memory of its own.

#include <dlfcn.h>
#include <sched.h>

#include <cstdarg>

extern "C" int clone(int (*run)(void*), void* stack, int flags, void* argument, ...) noexcept {
  static const auto next = reinterpret_cast<decltype(&clone)>(::dlsym(RTLD_NEXT, "clone"));
  std::va_list rest;
  va_start(rest, argument);
  int* const descriptor = va_arg(rest, int*);
  va_end(rest);
  return next(run, stack, flags & ~(CLONE_VM | CLONE_VFORK), argument, descriptor, nullptr, nullptr);
}
