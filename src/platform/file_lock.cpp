#include "platform/file_lock.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QFile>
#include <cerrno>

namespace qelora::platform {
namespace {

struct flock ByteRange(short type, std::int64_t byte) {
  return {.l_type = type, .l_whence = SEEK_SET, .l_start = byte, .l_len = 1, .l_pid = 0};
}

bool HasName(int descriptor, const char* path) {
  struct stat opened {};
  struct stat named {};
  return ::fstat(descriptor, &opened) == 0 && ::lstat(path, &named) == 0 && opened.st_dev == named.st_dev &&
         opened.st_ino == named.st_ino;
}

}  // namespace

bool LockByte(int descriptor, std::int64_t byte, LockKind kind, LockWait wait) {
  struct flock range = ByteRange(kind == LockKind::kShared ? F_RDLCK : F_WRLCK, byte);
  while (::fcntl(descriptor, wait == LockWait::kWait ? F_OFD_SETLKW : F_OFD_SETLK, &range) != 0) {
    if (errno != EINTR) return false;
  }
  return true;
}

void UnlockByte(int descriptor, std::int64_t byte) {
  struct flock range = ByteRange(F_UNLCK, byte);
  ::fcntl(descriptor, F_OFD_SETLK, &range);
}

bool IsByteLocked(int descriptor, std::int64_t byte) {
  struct flock range = ByteRange(F_WRLCK, byte);
  return ::fcntl(descriptor, F_OFD_GETLK, &range) == 0 && range.l_type != F_UNLCK;
}

FileDescriptor OpenLocked(const QString& path, LockWait wait) {
  const QByteArray name = QFile::encodeName(path);
  for (;;) {
    FileDescriptor file(::open(name, O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, S_IRUSR | S_IWUSR));
    if (!file || !LockByte(file.Get(), 0, LockKind::kExclusive, wait)) return {};
    if (HasName(file.Get(), name)) return file;
  }
}

}  // namespace qelora::platform
