#include "platform/named_mutex.h"

#include <fcntl.h>

#include <QFile>

#include "platform/file_lock.h"
#include "platform/folders.h"
#include "platform/mutex_probe.h"

namespace qelora::platform {
namespace {

QString MutexPath(const QString& name) {
  return RuntimePath(name + ".mutex");
}

}  // namespace

bool IsMutexHeld(const QString& name) {
  const FileDescriptor file(::open(QFile::encodeName(MutexPath(name)), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
  return file && IsByteLocked(file.Get(), kWholeFile);
}

std::optional<NamedMutex> NamedMutex::TryLock(const QString& name) {
  QString path = MutexPath(name);
  FileDescriptor file = OpenLocked(path, LockWait::kTry);
  if (!file) return std::nullopt;
  return NamedMutex(std::move(path), std::move(file));
}

NamedMutex::NamedMutex(QString path, FileDescriptor file) : path_(std::move(path)), file_(std::move(file)) {}

NamedMutex& NamedMutex::operator=(NamedMutex other) noexcept {
  std::swap(path_, other.path_);
  std::swap(file_, other.file_);
  return *this;
}

NamedMutex::~NamedMutex() {
  if (file_) QFile::remove(path_);
}

}  // namespace qelora::platform
