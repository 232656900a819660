#include "recording/writer/output_file.h"

#include <fcntl.h>

#include <QFile>
#include <cerrno>

#include "platform/file_lock.h"

namespace qelora::writer {
namespace {

int OpenFlags(OutputFile::Mode mode) {
  using enum OutputFile::Mode;
  return O_WRONLY | O_CREAT | O_CLOEXEC | (mode == kNew ? O_EXCL : mode == kReplace ? O_TRUNC : O_APPEND);
}

}  // namespace

QString FileError::Text() const {
  const QString reason = cause == ENOSPC || cause == EDQUOT ? "на диске нет места" : qt_error_string(cause);
  return "Не удалось записать файл " + path + ": " + reason + '.';
}

OutputFile::OutputFile(const QString& path, Mode mode) : path_(path) {
  const QByteArray name = QFile::encodeName(path);
  constexpr mode_t kLeftToUmask = 0666;
  file_ = platform::FileDescriptor(::open(name, OpenFlags(mode), kLeftToUmask));
  if (!file_) throw FileError{path_, errno};
  // Tells readers that the file is not whole yet. A volume without locks must not keep us from recording.
  platform::LockByte(file_.Get(), platform::kWholeFile, platform::LockKind::kExclusive, platform::LockWait::kTry);
}

void OutputFile::Write(QByteArrayView bytes) {
  while (!bytes.empty()) {
    const ssize_t written = ::write(file_.Get(), bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) throw FileError{path_, written < 0 ? errno : ENOSPC};
    bytes = bytes.sliced(written);
  }
}

void SyncFile(const QString& path) {
  const platform::FileDescriptor file(::open(QFile::encodeName(path), O_RDONLY | O_CLOEXEC));
  // The file may have been moved away since, and not every file system can be synchronised.
  if (file && ::fdatasync(file.Get()) != 0 && errno != EINVAL) throw FileError{path, errno};
}

}  // namespace qelora::writer
