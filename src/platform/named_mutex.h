#pragma once

#include <QString>
#include <optional>

#include "platform/file_descriptor.h"

namespace qelora::platform {

/// The hold on a mutex that all processes and threads of an installation share by its name. It ends with the object
/// or with the process. Not recursive.
class NamedMutex {
 public:
  /// Empty when somebody else holds the mutex, or there is no runtime folder.
  static std::optional<NamedMutex> TryLock(const QString& name);

  NamedMutex(NamedMutex&&) = default;
  NamedMutex& operator=(NamedMutex other) noexcept;
  ~NamedMutex();

 private:
  NamedMutex(QString path, FileDescriptor file);

  QString path_;
  FileDescriptor file_;
};

}  // namespace qelora::platform
