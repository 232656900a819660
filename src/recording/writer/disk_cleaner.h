#pragma once

#include <QSet>
#include <QString>
#include <functional>
#include <mutex>
#include <stop_token>

namespace qelora::writer {

/// Deletes the oldest records of a series. It touches only real folders that lie beside the running record, are named
/// as the folder service names them (s260312_101500) and are older than that record. Any thread may call it.
class DiskCleaner {
 public:
  /// `deleted` is told of each folder whose files have gone.
  explicit DiskCleaner(std::function<void(const QString& folder)> deleted) : deleted_(std::move(deleted)) {}

  /// Deletes until so much is free or no record is left. Deletes nothing while the free space is unknown.
  void FreeUp(const QString& running_folder, double free_bytes, const std::stop_token& stop = {});

  /// Deletes the files directly in the oldest record, then its folder. One that stays is passed over from then on.
  /// False when there is no record to delete.
  bool DeleteOldestRecordFolder(const QString& running_folder);

 private:
  std::function<void(const QString&)> deleted_;
  std::mutex mutex_;
  QSet<QString> tried_;
};

}  // namespace qelora::writer
