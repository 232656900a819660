// Preloaded, it makes all files those of a Windows share: nobody can read or write a byte that another open file has
// locked, nor replace a file that somebody has open, of which a lock tells here.

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

namespace {

constexpr off_t kToTheEnd = 0;

bool IsRefused(int file, short kind, short whence, off_t bytes) {
  struct flock range = {.l_type = kind, .l_whence = whence, .l_start = 0, .l_len = bytes, .l_pid = 0};
  if (::fcntl(file, F_OFD_GETLK, &range) != 0 || range.l_type == F_UNLCK) return false;
  errno = EACCES;
  return true;
}

}  // namespace

extern "C" ssize_t read(int file, void* bytes, size_t count) {
  return IsRefused(file, F_RDLCK, SEEK_CUR, count) ? -1 : ::syscall(SYS_read, file, bytes, count);
}

extern "C" ssize_t write(int file, const void* bytes, size_t count) {
  const short whence = ::fcntl(file, F_GETFL) & O_APPEND ? SEEK_END : SEEK_CUR;
  return IsRefused(file, F_WRLCK, whence, count) ? -1 : ::syscall(SYS_write, file, bytes, count);
}

extern "C" int rename(const char* from, const char* to) noexcept {
  const int target = ::open(to, O_RDONLY | O_CLOEXEC);
  const bool is_refused = target >= 0 && IsRefused(target, F_WRLCK, SEEK_SET, kToTheEnd);
  if (target >= 0) ::close(target);
  return is_refused ? -1 : static_cast<int>(::syscall(SYS_rename, from, to));
}
