#include "sync/Synchronization/gps_log.h"

#include <QDir>
#include <QFileInfo>
#include <utility>

#include "platform/text.h"
#include "server/logviewctl/logviewctl.h"

namespace qelora::synchronization {

void GpsLog::Append(QByteArrayView bytes) {
  if (!file_.isOpen()) {
    // A session's folder that is still empty goes when the next session starts.
    QDir().mkpath(QFileInfo(file_).path());
    if (!file_.open(QIODevice::ReadWrite | QIODevice::Append | QIODevice::Unbuffered)) return WarnOnce();
  }
  QByteArray text = platform::FromAnsi(bytes).toUtf8();
  if (std::exchange(after_break_, false) && EndsWithinLine()) text.prepend("\r\n");
  if (file_.write(text) == text.size()) return;
  WarnOnce();
  NoteBreak();
}

void GpsLog::WarnOnce() {
  if (std::exchange(has_warned_, true)) return;
  using logviewctl::CLogviewctlCtrl;
  CLogviewctlCtrl::AddMessage(logviewctl::EventType::kWarning, logviewctl::kErrorEventId,
                              "Не удалось записать файл " + file_.fileName() + ": " + file_.errorString());
}

bool GpsLog::EndsWithinLine() {
  return file_.size() > 0 && file_.seek(file_.size() - 1) && file_.read(1) != "\n";
}

}  // namespace qelora::synchronization
