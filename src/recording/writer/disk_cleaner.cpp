#include "recording/writer/disk_cleaner.h"

#include <QDateTime>
#include <QDir>
#include <QHash>
#include <QRegularExpression>
#include <algorithm>
#include <utility>

#include "formats/signal_samples.h"
#include "recording/writer/disk_space.h"

namespace qelora::writer {
namespace {

bool IsRecordName(const QString& name) {
  static const QRegularExpression kPattern(QRegularExpression::anchoredPattern("s[0-9]{6}_[0-9]{6}"));
  return kPattern.match(name).hasMatch();
}

/// When a record was begun, in seconds since 1970. A name from the hour that the end of summer time repeats stands for
/// two moments, and the folder's own time tells which.
qint64 MomentOf(const QFileInfo& folder) {
  constexpr qint64 kDayS = 24 * 3600;
  const QString name = folder.fileName();
  const QDateTime as_utc(QDate::fromString("20" + name.mid(1, 6), "yyyyMMdd"), QTime::fromString(name.mid(8), "HHmmss"),
                         Qt::UTC);
  QDateTime made = folder.exists() ? folder.lastModified() : QDateTime::currentDateTime();
  if (folder.birthTime().isValid()) made = std::min(made, folder.birthTime());
  if (!as_utc.isValid()) return made.toSecsSinceEpoch();

  const auto offset_at = [](qint64 moment) { return QDateTime::fromSecsSinceEpoch(moment).offsetFromUtc(); };
  const qint64 local_s = as_utc.toSecsSinceEpoch();
  const auto misfit = [&](qint64 moment) {
    return std::pair(moment + offset_at(moment) != local_s, std::abs(moment - made.toSecsSinceEpoch()));
  };
  const auto fits_better = [&](qint64 a, qint64 b) { return misfit(a) < misfit(b); };
  return std::min({local_s - offset_at(local_s - kDayS), local_s - offset_at(local_s + kDayS)}, fits_better);
}

/// By another recorder, perhaps on another computer: ours is never older than the running record.
bool IsBeingRecorded(const QDir& folder) {
  return std::ranges::any_of(folder.entryList({"*.ana"}, QDir::Files), [&](const QString& name) {
    const auto samples = formats::SampleFile::Open(folder.filePath(name), {});
    return samples && samples->IsBeingWritten();
  });
}

}  // namespace

void DiskCleaner::NoteRecord(const QString& folder) {
  // Older ones are judged by their names again, so that a series of years does not fill the memory.
  constexpr qsizetype kMostNoted = 100'000;
  const QString path = QDir::cleanPath(folder);
  const std::lock_guard lock(noted_mutex_);
  noted_.removeOne(path);
  noted_ << path;
  if (noted_.size() > kMostNoted) noted_.removeFirst();
}

void DiskCleaner::FreeUp(const QString& running_folder, double free_bytes, const std::stop_token& stop) {
  {
    const std::lock_guard lock(mutex_);
    being_recorded_.clear();
  }
  while (!stop.stop_requested()) {
    const std::optional<DiskSpace> disk = MeasureDiskSpace(running_folder);
    if (!disk || disk->free_bytes >= free_bytes || !DeleteOldestRecordFolder(running_folder)) return;
  }
}

bool DiskCleaner::DeleteOldestRecordFolder(const QString& running_folder) {
  const QFileInfo running(QDir::cleanPath(running_folder));
  if (!IsRecordName(running.fileName())) return false;
  const std::lock_guard lock(mutex_);
  const QString oldest = OldestBefore(running);
  if (oldest.isEmpty()) return false;
  QDir folder(oldest);
  if (IsBeingRecorded(folder)) {
    being_recorded_.insert(oldest);
    return true;
  }
  bool deleted_any = false;
  for (const QString& file : folder.entryList(QDir::Files | QDir::Hidden)) deleted_any |= folder.remove(file);
  if (!QDir().rmdir(oldest)) tried_.insert(oldest);
  if (deleted_any) deleted_(oldest);
  return true;
}

QString DiskCleaner::OldestBefore(const QFileInfo& running) {
  const QFileInfoList entries = running.dir().entryInfoList(QDir::Dirs | QDir::NoSymLinks, QDir::Name);
  // Taken after the folders, so that a record which begins meanwhile is not mistaken for somebody else's.
  std::unique_lock lock(noted_mutex_);
  const QStringList noted = noted_;
  lock.unlock();
  QHash<QString, qsizetype> turns;
  for (qsizetype turn = 0; turn < noted.size(); ++turn) turns.insert(noted[turn], turn);
  const qsizetype running_turn = turns.value(running.filePath(), noted.size());
  const qint64 running_s = MomentOf(running);

  QString oldest;
  std::pair<bool, qint64> oldest_place;
  for (const QFileInfo& entry : entries) {
    const QString path = entry.filePath();
    if (!IsRecordName(entry.fileName()) || path == running.filePath()) continue;
    if (tried_.contains(path) || being_recorded_.contains(path)) continue;
    const bool is_noted = turns.contains(path);
    const std::pair<bool, qint64> place(is_noted, is_noted ? turns.value(path) : MomentOf(entry));
    if (place.second >= (is_noted ? running_turn : running_s) || (!oldest.isEmpty() && place >= oldest_place)) continue;
    oldest = path;
    oldest_place = place;
  }
  return oldest;
}

}  // namespace qelora::writer
