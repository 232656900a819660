#pragma once

#include <QObject>
#include <deque>
#include <functional>
#include <memory>

#include "frame/result_queue.h"
#include "graphs/stripchart/log_file.h"
#include "platform/clock.h"
#include "platform/job_thread.h"

namespace qelora::stripchart {

/// The local time of so long ago as an OLE date.
double LocalDate(const platform::Clock& clock, double age_s = 0);

/// Dates points one after the other, by how long ago they were measured. That is only known roughly, so no date is
/// earlier than the one before, unless the clock has been set back.
class PointDates {
 public:
  explicit PointDates(const platform::Clock& clock) : clock_(clock) {}
  double Next(double age_s);

 private:
  const platform::Clock& clock_;
  double latest_ = 0;
};

/// All that has been recorded: the history, its relative time, the log and the snapshots. The files are written on
/// threads of its own; everything else happens on the thread that made it.
class Recording : public QObject {
  Q_OBJECT

 public:
  Recording(const QString& log_folder, const platform::Clock& clock) : clock_(clock), log_(log_folder) {}

  /// The points that follow have these rows.
  void Configure(const Settings& settings, const frame::ChannelList& channels);
  void Append(const Point& point);
  /// For a point from before the last reset.
  void AppendToLogOnly(const Point& point);
  /// Zeroes the history and the relative time.
  void Reset();
  void SaveSnapshot(const QString& path, bool has_dates);
  /// Waits for the files, and emits what they still have to tell.
  void Finish();

  const History& history() const { return curves_.history; }
  /// The relative time of the newest point, in the time unit. While a log is written it is the log's length.
  double Elapsed() const { return is_logging_ ? curves_.logged_time : curves_.elapsed; }

 signals:
  void HistoryChanged();
  /// The log has begun another week, which the settings must keep.
  void LogRenamed(const qelora::stripchart::LogName& name);
  /// For the log only once, until it has been written again.
  void WriteFailed(const QString& path);

 private:
  struct Curves {
    History history;
    double elapsed = 0;
    double logged_time = 0;
  };
  struct Line {
    std::shared_ptr<const TableHeader> header;
    Point point;
    std::int64_t number = 0;  ///< Counts the appended points from 1.
  };

  /// On the log's thread, like `Write`. Stops at the first line that cannot be written.
  void WriteWaitingLines();
  bool Write(const Line& line);
  void Restore(const EarlierLines& lines, double first_new_date, std::int64_t first_new_number);

  const platform::Clock& clock_;
  Curves curves_;
  Curves live_curves_;  ///< While a record plays.
  bool is_record_ = false;
  std::shared_ptr<const TableHeader> header_;
  LogName log_name_;
  bool is_logging_ = false;
  double unit_days_ = 1;
  std::int64_t appended_ = 0;
  std::int64_t appended_before_shape_ = 0;

  // The log thread's own.
  LogFile log_;
  std::deque<Line> waiting_lines_;
  int lines_to_restore_ = 0;
  bool has_log_failed_ = false;

  /// What the threads leave to be done on the owner's.
  frame::ResultQueue<std::function<void()>> replies_{frame::Delivery::kEvery, [](const auto& reply) { reply(); }};
  platform::JobThread log_thread_;
  platform::JobThread snapshot_thread_;
};

}  // namespace qelora::stripchart
