#pragma once

#include <QString>
#include <QStringList>
#include <mutex>

#include "platform/job_thread.h"

namespace qelora::writer {

/// The order in which records were made. Their names do not give it: local time repeats at the end of summer time, and
/// a clock may be set back. Any thread may call it.
class RecordOrder {
 public:
  /// Goes on with the order that the file holds. Without a path it lasts as long as the object.
  explicit RecordOrder(const QString& path = {});

  /// Call it as a record begins. It does not wait for the disk.
  void Note(const QString& folder);

  /// Whether a record of that name was noted, here or by the file. It may since have been moved, or its disk mounted
  /// elsewhere.
  bool HasName(const QString& name) const;

  /// The records that lie beside the running one and are older, the oldest first: real folders, named as the folder
  /// service names them (s260312_101500). Others than the noted ones are judged by the moment of their names.
  QStringList OlderThan(const QString& running_folder) const;

 private:
  QString path_;
  mutable std::mutex mutex_;
  QStringList noted_;
  platform::JobThread storing_;
};

}  // namespace qelora::writer
