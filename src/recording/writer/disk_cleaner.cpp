#include "recording/writer/disk_cleaner.h"

#include <QDir>
#include <QRegularExpression>

#include "recording/writer/disk_space.h"

namespace qelora::writer {
namespace {

bool IsRecordName(const QString& name) {
  static const QRegularExpression kPattern(QRegularExpression::anchoredPattern("s[0-9]{6}_[0-9]{6}"));
  return kPattern.match(name).hasMatch();
}

}  // namespace

void DiskCleaner::FreeUp(const QString& running_folder, double free_bytes, const std::stop_token& stop) {
  while (!stop.stop_requested()) {
    const std::optional<DiskSpace> disk = MeasureDiskSpace(running_folder);
    if (!disk || disk->free_bytes >= free_bytes || !DeleteOldestRecordFolder(running_folder)) return;
  }
}

bool DiskCleaner::DeleteOldestRecordFolder(const QString& running_folder) {
  const QFileInfo running(QDir::cleanPath(running_folder));
  if (!IsRecordName(running.fileName())) return false;
  const std::lock_guard lock(mutex_);
  for (const QFileInfo& entry : running.dir().entryInfoList(QDir::Dirs | QDir::NoSymLinks, QDir::Name)) {
    if (!IsRecordName(entry.fileName()) || tried_.contains(entry.filePath())) continue;
    if (entry.fileName() >= running.fileName()) break;
    QDir folder(entry.filePath());
    bool deleted_any = false;
    for (const QString& file : folder.entryList(QDir::Files | QDir::Hidden)) deleted_any |= folder.remove(file);
    if (!QDir().rmdir(entry.filePath())) tried_.insert(entry.filePath());
    if (deleted_any) deleted_(entry.filePath());
    return true;
  }
  return false;
}

}  // namespace qelora::writer
