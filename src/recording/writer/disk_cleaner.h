#pragma once

#include <QFileInfo>
#include <QSet>
#include <QString>
#include <QStringList>
#include <functional>
#include <mutex>
#include <stop_token>

namespace qelora::writer {

/// Deletes the oldest records of a series. It touches only real folders that lie beside the running record, are named
/// as the folder service names them (s260312_101500) and are older than that record. Any thread may call it.
///
/// Local time repeats, so the order of the names is not that of the records. Those that it was told of are in the order
/// of the telling, and the others come before them, by the moment that their name stands for.
class DiskCleaner {
 public:
  /// `deleted` is told of each folder whose files have gone.
  explicit DiskCleaner(std::function<void(const QString& folder)> deleted) : deleted_(std::move(deleted)) {}

  /// Call it as a record begins.
  void NoteRecord(const QString& folder);

  /// Deletes until so much is free or no record is left. Deletes nothing while the free space is unknown.
  void FreeUp(const QString& running_folder, double free_bytes, const std::stop_token& stop = {});

  /// Deletes the files directly in the oldest record, then its folder. One that stays is passed over from then on, and
  /// one that another recorder still writes until the next `FreeUp`.
  /// False when there is no record to delete.
  bool DeleteOldestRecordFolder(const QString& running_folder);

 private:
  /// Empty when there is none.
  QString OldestBefore(const QFileInfo& running);

  std::function<void(const QString&)> deleted_;
  /// Apart from the other lock, which is held while a deletion waits for the disk.
  std::mutex noted_mutex_;
  QStringList noted_;
  std::mutex mutex_;
  QSet<QString> tried_;
  QSet<QString> being_recorded_;
};

}  // namespace qelora::writer
