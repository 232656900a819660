#include "platform/named_mapping.h"

#include <fcntl.h>
#include <sys/mman.h>

#include <QFile>
#include <cerrno>

#include "platform/file_lock.h"
#include "platform/folders.h"

namespace qelora::platform {
namespace {

/// Held exclusively while a user joins or leaves.
constexpr std::int64_t kGateByte = 0;
/// Held shared by every user.
constexpr std::int64_t kUsersByte = 1;

constexpr std::size_t kAnySize = 0;

}  // namespace

std::optional<NamedMapping> NamedMapping::Open(const QString& name, std::size_t size, const Initializer& initialize) {
  return Join(name, size, initialize);
}

std::optional<NamedMapping> NamedMapping::OpenExisting(const QString& name) {
  return Join(name, kAnySize, {});
}

std::optional<NamedMapping> NamedMapping::Join(const QString& name, std::size_t size, const Initializer& initialize) {
  const QString path = RuntimePath(name);
  FileDescriptor file = OpenLocked(path, LockWait::kWait);
  if (!file) return std::nullopt;
  const int descriptor = file.Get();
  NamedMapping mapping(path, std::move(file), !IsByteLocked(descriptor, kUsersByte));

  if (mapping.is_fresh_ && (::ftruncate(descriptor, 0) != 0 || ::ftruncate(descriptor, size) != 0)) return std::nullopt;
  const auto actual_size = static_cast<std::size_t>(::lseek(descriptor, 0, SEEK_END));
  if (actual_size == 0 || (size != kAnySize && actual_size != size)) {
    errno = actual_size == 0 ? ENOENT : EINVAL;
    return std::nullopt;
  }
  void* const address = ::mmap(nullptr, actual_size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
  if (address == MAP_FAILED) return std::nullopt;
  mapping.bytes_ = {static_cast<std::byte*>(address), actual_size};

  if (mapping.is_fresh_ && initialize) initialize(mapping.bytes_);
  LockByte(descriptor, kUsersByte, LockKind::kShared, LockWait::kWait);
  UnlockByte(descriptor, kGateByte);
  return mapping;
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
  LockByte(file_.Get(), kGateByte, LockKind::kExclusive, LockWait::kWait);
  if (!IsByteLocked(file_.Get(), kUsersByte)) QFile::remove(path_);
  // Closing is not enough while a child between fork and exec shares the open file.
  UnlockByte(file_.Get(), kUsersByte);
  UnlockByte(file_.Get(), kGateByte);
  errno = error;
}

bool NamedMapping::Reserve(std::size_t offset, std::size_t size) const {
  return ::fallocate(file_.Get(), FALLOC_FL_KEEP_SIZE, offset, size) == 0 || errno == EOPNOTSUPP;
}

void NamedMapping::Discard(std::size_t offset, std::size_t size) const {
  if (::fallocate(file_.Get(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset, size) != 0) {
    std::ranges::fill(bytes_.subspan(offset, size), std::byte{0});
  }
}

}  // namespace qelora::platform
