#include "platform/file_lock.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QFile>
#include <cerrno>

#include "platform/waiting.h"

namespace qelora::platform {
namespace {

struct flock ByteRange(short type, std::int64_t byte) {
  return {.l_type = type, .l_whence = SEEK_SET, .l_start = byte, .l_len = 1, .l_pid = 0};
}

template <typename Lock>
FileDescriptor OpenAndLock(const QString& path, Lock lock) {
  const QByteArray name = QFile::encodeName(path);
  for (;;) {
    FileDescriptor file(::open(name, O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, S_IRUSR | S_IWUSR));
    if (!file || !lock(file.Get())) return {};
    if (HasName(file.Get(), path)) return file;
  }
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
  return OthersLock(descriptor, byte).has_value();
}

std::optional<LockKind> OthersLock(int descriptor, std::int64_t byte) {
  struct flock range = ByteRange(F_WRLCK, byte);
  if (::fcntl(descriptor, F_OFD_GETLK, &range) != 0 || range.l_type == F_UNLCK) return std::nullopt;
  return range.l_type == F_RDLCK ? LockKind::kShared : LockKind::kExclusive;
}

bool HasName(int descriptor, const QString& path) {
  struct stat opened {};
  struct stat named {};
  return ::fstat(descriptor, &opened) == 0 && ::lstat(QFile::encodeName(path), &named) == 0 &&
         opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

FileDescriptor OpenLocked(const QString& path, LockWait wait) {
  return OpenAndLock(path, [wait](int file) { return LockByte(file, kWholeFile, LockKind::kExclusive, wait); });
}

FileDescriptor OpenLocked(const QString& path, std::chrono::milliseconds patience) {
  return OpenAndLock(path, [patience](int file) {
    return PollUntil([file] { return LockByte(file, kWholeFile, LockKind::kExclusive, LockWait::kTry); }, patience);
  });
}

}  // namespace qelora::platform
