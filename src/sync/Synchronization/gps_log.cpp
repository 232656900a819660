#include "sync/Synchronization/gps_log.h"

#include <QDir>
#include <QFileInfo>

#include "platform/text.h"

namespace qelora::synchronization {

void GpsLog::Append(QByteArrayView bytes) {
  if (!file_.isOpen()) {
    // A session's folder that is still empty goes when the next session starts.
    QDir().mkpath(QFileInfo(file_).path());
    if (!file_.open(QIODevice::Append | QIODevice::Unbuffered)) return;
  }
  file_.write(platform::FromAnsi(bytes).toUtf8());
}

}  // namespace qelora::synchronization
