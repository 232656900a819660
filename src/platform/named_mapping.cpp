#include "platform/named_mapping.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <mutex>

#include "platform/file_lock.h"
#include "platform/folders.h"
#include "platform/report_aloud.h"
#include "platform/waiting.h"

// A file gets its name only when it is complete and has a user, and it is never renewed in place: one without users is
// removed. So joining takes nothing that another process has to wait for.

namespace qelora::platform {
namespace {

/// Held shared by every user, and exclusively by whoever removes a file that has none.
constexpr std::int64_t kUsersByte = 1;

constexpr std::chrono::seconds kRemoverPatience{2};

/// Takes the name from a file without users, and returns its new one. While that exists a second attempt fails, so a
/// remover that was stopped just before this step cannot hit the file's successor when it goes on.
std::optional<QByteArray> SetAside(int descriptor, const QString& path) {
  struct stat status {};
  if (::fstat(descriptor, &status) != 0) return std::nullopt;
  const QByteArray name = QFile::encodeName(path);
  const QByteArray aside = name + ".gone-" + QByteArray::number(qulonglong{status.st_ino});
  if (HasName(descriptor, path)) ::renameat2(AT_FDCWD, name, AT_FDCWD, aside, RENAME_NOREPLACE);
  return HasName(descriptor, path) ? std::nullopt : std::optional(aside);
}

/// False when the file is unused and cannot be removed.
bool RemoveIfUnused(int descriptor, const QString& path) {
  if (!LockByte(descriptor, kUsersByte, LockKind::kExclusive, LockWait::kTry)) return errno == EAGAIN;
  const std::optional<QByteArray> aside = SetAside(descriptor, path);
  if (aside) ::unlink(*aside);
  // Closing is not enough while a child between fork and exec shares the open file.
  UnlockByte(descriptor, kUsersByte);
  return aside.has_value();
}

/// Does the work of a remover that takes too long, and leaves it an empty file to delete. False when that fails.
bool AwaitRemover(int descriptor, const QString& path) {
  const auto is_done = [&] {
    return OthersLock(descriptor, kUsersByte) != LockKind::kExclusive || !HasName(descriptor, path);
  };
  return PollUntil(is_done, kRemoverPatience) || (SetAside(descriptor, path) && ::ftruncate(descriptor, 0) == 0);
}

void ReportNoRoom() {
  static std::once_flag told;
  std::call_once(told, [] { ReportAloud(NoRuntimeRoomText()); });
}

}  // namespace

QString NoRuntimeRoomText() {
  return "Нет места в рабочей папке " + RuntimeFolder();
}

std::optional<NamedMapping> NamedMapping::Open(const QString& name, std::size_t size, const Initializer& initialize,
                                               Room room) {
  const QString path = RuntimePath(name);
  if (path.isEmpty()) {
    errno = ENOENT;
    return std::nullopt;
  }
  for (;;) {
    if (std::optional<NamedMapping> joined = Join(path)) {
      if (joined->bytes_.size() == size) return joined;
      errno = EINVAL;
      return std::nullopt;
    }
    if (errno != ENOENT) return std::nullopt;
    if (std::optional<NamedMapping> made = Create(path, size, initialize, room)) return made;
    const int error = errno;
    // The last of the room may have gone to somebody who made the same mapping.
    if (error == EEXIST || (error == ENOSPC && QFile::exists(path))) continue;
    if (error == ENOSPC) ReportNoRoom();
    errno = error;
    return std::nullopt;
  }
}

std::optional<NamedMapping> NamedMapping::OpenExisting(const QString& name) {
  return Join(RuntimePath(name));
}

std::optional<NamedMapping> NamedMapping::Join(const QString& path) {
  for (;;) {
    FileDescriptor file(::open(QFile::encodeName(path), O_RDWR | O_CLOEXEC | O_NOFOLLOW));
    if (!file) return std::nullopt;
    const std::optional<LockKind> others = OthersLock(file.Get(), kUsersByte);
    if (others != LockKind::kShared) {
      if (others ? AwaitRemover(file.Get(), path) : RemoveIfUnused(file.Get(), path)) continue;
      errno = EACCES;
      return std::nullopt;
    }
    if (!LockByte(file.Get(), kUsersByte, LockKind::kShared, LockWait::kTry) || !HasName(file.Get(), path)) continue;
    NamedMapping mapping(path, std::move(file), false);
    if (!mapping.Map()) return std::nullopt;
    return mapping;
  }
}

std::optional<NamedMapping> NamedMapping::Create(const QString& path, std::size_t size, const Initializer& initialize,
                                                 Room room) {
  FileDescriptor file(
      ::open(QFile::encodeName(QFileInfo(path).path()), O_TMPFILE | O_RDWR | O_CLOEXEC, S_IRUSR | S_IWUSR));
  if (!file) return std::nullopt;
  const int descriptor = file.Get();
  NamedMapping mapping(path, std::move(file), true);
  if (::ftruncate(descriptor, size) != 0 || (room == Room::kAtOnce && !mapping.Reserve(0, size)) || !mapping.Map() ||
      !LockByte(descriptor, kUsersByte, LockKind::kShared, LockWait::kTry)) {
    return std::nullopt;
  }
  if (initialize) initialize(mapping.bytes_);
  const QByteArray unnamed = "/proc/self/fd/" + QByteArray::number(descriptor);
  if (::linkat(AT_FDCWD, unnamed, AT_FDCWD, QFile::encodeName(path), AT_SYMLINK_FOLLOW) != 0) return std::nullopt;
  return mapping;
}

bool NamedMapping::Map() {
  const auto size = static_cast<std::size_t>(::lseek(file_.Get(), 0, SEEK_END));
  void* const address = ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file_.Get(), 0);
  if (address == MAP_FAILED) return false;
  bytes_ = {static_cast<std::byte*>(address), size};
  return true;
}

NamedMapping::NamedMapping(QString path, FileDescriptor file, bool is_fresh)
    : path_(std::move(path)), file_(std::move(file)), is_fresh_(is_fresh) {}

NamedMapping& NamedMapping::operator=(NamedMapping other) noexcept {
  std::swap(path_, other.path_);
  std::swap(file_, other.file_);
  std::swap(bytes_, other.bytes_);
  std::swap(is_fresh_, other.is_fresh_);
  return *this;
}

NamedMapping::~NamedMapping() {
  if (!file_) return;
  const int error = errno;
  if (!bytes_.empty()) ::munmap(bytes_.data(), bytes_.size());
  UnlockByte(file_.Get(), kUsersByte);
  RemoveIfUnused(file_.Get(), path_);
  errno = error;
}

bool NamedMapping::Reserve(std::size_t offset, std::size_t size) const {
  while (::fallocate(file_.Get(), 0, offset, size) != 0) {
    if (errno != EINTR) return errno == EOPNOTSUPP;  // Such a file system cannot promise anything.
  }
  return true;
}

void NamedMapping::Touch(std::size_t offset, std::size_t size) const {
  static const auto page = static_cast<std::size_t>(::sysconf(_SC_PAGESIZE));
  const std::size_t begin = offset / page * page;
  const std::size_t end = offset + size;
  ::madvise(&bytes_[begin], end - begin, MADV_POPULATE_WRITE);
  // The host of a virtual machine learns of a page only when the program itself writes there.
  for (std::size_t place = begin; place < end; place += page) {
    std::atomic_ref(reinterpret_cast<unsigned char&>(bytes_[place])).fetch_or(0);
  }
}

void NamedMapping::Zero(std::size_t offset, std::size_t size) const {
  const auto end = static_cast<off_t>(offset + size);
  for (auto from = static_cast<off_t>(offset); from < end;) {
    from = ::lseek(file_.Get(), from, SEEK_DATA);
    if (from < 0 || from >= end) return;
    const off_t hole = ::lseek(file_.Get(), from, SEEK_HOLE);
    const off_t to = hole > from ? std::min(hole, end) : end;
    std::ranges::fill(bytes_.subspan(from, to - from), std::byte{0});
    from = to;
  }
}

void NamedMapping::Discard(std::size_t offset, std::size_t size) const {
  if (::fallocate(file_.Get(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset, size) != 0) {
    std::ranges::fill(bytes_.subspan(offset, size), std::byte{0});
  }
}

}  // namespace qelora::platform
