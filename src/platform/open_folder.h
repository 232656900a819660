#pragma once

#include <sys/un.h>

#include <QString>

#include "platform/file_descriptor.h"

namespace qelora::platform {

/// A folder that is held open, so that its sockets can be addressed however long its path is.
class OpenFolder {
 public:
  explicit OpenFolder(const QString& path);

  /// For `openat` and its kin. Negative when there is no such folder.
  int Descriptor() const { return folder_.Get(); }

  /// The address of a local socket in the folder. It holds in this process, while this object lives.
  sockaddr_un SocketAddress(const QString& name) const;

 private:
  FileDescriptor folder_;
};

}  // namespace qelora::platform
