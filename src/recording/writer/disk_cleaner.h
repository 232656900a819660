#pragma once

#include <QSet>
#include <QString>
#include <QStringList>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>

#include "platform/clock.h"
#include "recording/writer/disk_space.h"
#include "recording/writer/record_order.h"

namespace qelora::writer {

/// Deletes the oldest records of a series to make room, and never one more than that takes.
///
/// The space of a deleted file may show only half a minute later, and never while a snapshot or a backup holds it too.
/// So the first deletion has to show before the next, and each round may delete twice as many records as the last one
/// has proved. When nothing shows, nothing more is deleted until it does. Any thread may call it.
class DiskCleaner {
 public:
  struct Surroundings {
    /// Is told of each folder whose files have gone.
    std::function<void(const QString& folder)> deleted;
    /// Is told, in words for the user, why no more is deleted.
    std::function<void(const QString& text)> warn;
    std::function<std::optional<DiskSpace>(const QString& folder)> measure = MeasureDiskSpace;
    const platform::Clock& clock = platform::SystemClock();
  };

  /// The records that `single` has noted are of no series, and stay.
  DiskCleaner(const RecordOrder& order, const RecordOrder& single, Surroundings surroundings)
      : order_(order), single_(single), out_(std::move(surroundings)) {}

  struct Room {
    double free_bytes = 0;  ///< At the moment that counts.
    double wanted_bytes = 0;
  };

  /// Deletes records older than the running one for as much as is missing, and waits no longer than `patience` for the
  /// space to show. Only files directly in a record go, then its folder. A record in which any program has a file open
  /// stays.
  void FreeUp(const QString& running_folder, const Room& room, platform::Clock::Duration patience,
              const std::stop_token& stop = {});

 private:
  /// Files that were deleted together, and whose space has not shown yet.
  struct Deletion {
    QString last_folder = {};
    double bytes = 0;
    platform::Clock::SteadyTime moment = {};
    bool is_held = false;          ///< It was watched for long enough, and nothing showed.
    double free_bytes = 0;         ///< At the last look.
    double lowest_free_bytes = 0;  ///< Since before the deletion.
    double risen_bytes = 0;        ///< The greatest rise from a lowest point.
    double fallen_bytes = 0;  ///< The greatest fall between two looks: smaller deletions cannot be told from noise.

    void Look(double free_now_bytes);
  };

  /// False when there is no record that would free anything.
  bool DeleteOldest(QStringList& records, double missing_bytes, const std::stop_token& stop);
  /// The bytes that the deletion has freed; empty while too little of it has shown.
  std::optional<double> AwaitSpace(const QString& folder, platform::Clock::SteadyTime deadline,
                                   const std::stop_token& stop);
  void WarnOfHeldSpace(const QString& folder);
  void WarnOnce(const QString& text);

  const RecordOrder& order_;
  const RecordOrder& single_;
  const Surroundings out_;
  std::mutex mutex_;
  std::optional<Deletion> awaited_;
  int most_at_once_ = 1;
  QSet<QString> undeletable_;
  QString last_warning_;
};

}  // namespace qelora::writer
