#include "platform/open_folder.h"

#include <fcntl.h>
#include <sys/socket.h>

#include <QFile>

#include "platform/text.h"

namespace qelora::platform {

OpenFolder::OpenFolder(const QString& path)
    : folder_(::open(QFile::encodeName(path), O_PATH | O_DIRECTORY | O_CLOEXEC)) {}

sockaddr_un OpenFolder::SocketAddress(const QString& name) const {
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  WriteField(address.sun_path, QString("/proc/self/fd/%1/%2").arg(folder_.Get()).arg(name));
  return address;
}

}  // namespace qelora::platform
