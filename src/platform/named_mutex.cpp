#include "platform/named_mutex.h"

#include <QFile>

#include "platform/file_lock.h"
#include "platform/folders.h"

namespace qelora::platform {

std::optional<NamedMutex> NamedMutex::TryLock(const QString& name) {
  QString path = RuntimePath(name + ".mutex");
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
