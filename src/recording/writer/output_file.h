#pragma once

#include <QByteArrayView>
#include <QString>

#include "platform/file_descriptor.h"

namespace qelora::writer {

/// Thrown when a file of a record cannot be created or written.
struct FileError {
  QString path;
  int cause;  ///< The system's error number.

  /// For the user.
  QString Text() const;
};

/// A file without a buffer: what was written outlives the process. Every failure is a `FileError`.
class OutputFile {
 public:
  enum class Mode { kNew, kReplace, kAppend };

  OutputFile(const QString& path, Mode mode);

  void Write(QByteArrayView bytes);

 private:
  QString path_;
  platform::FileDescriptor file_;
};

/// Waits until a file that was written earlier is on the disk; only then do some failures show.
void SyncFile(const QString& path);

}  // namespace qelora::writer
