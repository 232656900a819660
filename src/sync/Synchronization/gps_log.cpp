#include "sync/Synchronization/gps_log.h"

#include <QDir>
#include <QFileInfo>
#include <utility>

#include "platform/text.h"

namespace qelora::synchronization {

void GpsLog::Append(QByteArrayView bytes) {
  if (!file_.isOpen()) {
    // A session's folder that is still empty goes when the next session starts.
    QDir().mkpath(QFileInfo(file_).path());
    if (!file_.open(QIODevice::ReadWrite | QIODevice::Append | QIODevice::Unbuffered)) return;
  }
  if (std::exchange(after_break_, false) && EndsWithinLine()) file_.write("\r\n");
  file_.write(platform::FromAnsi(bytes).toUtf8());
}

bool GpsLog::EndsWithinLine() {
  return file_.size() > 0 && file_.seek(file_.size() - 1) && file_.read(1) != "\n";
}

}  // namespace qelora::synchronization
