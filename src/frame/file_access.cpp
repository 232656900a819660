#include "frame/file_access.h"

#include <unistd.h>

#include <QFile>
#include <QFileInfo>
#include <cerrno>

namespace qelora::frame {

int CheckFileAccess(const QString& path) {
  const QFileInfo file(path);
  if (file.isDir()) return EISDIR;
  const QByteArray checked = QFile::encodeName(file.exists() ? path : file.path() + '/');
  return access(checked.constData(), R_OK | W_OK) == 0 ? 0 : errno;
}

}  // namespace qelora::frame
