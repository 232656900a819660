#pragma once

#include <QDateTime>
#include <QObject>
#include <functional>
#include <list>
#include <mutex>
#include <vector>

#include "frame/qel_thread.h"
#include "platform/clock.h"
#include "platform/job_thread.h"
#include "recording/writer/disk_cleaner.h"
#include "recording/writer/record.h"
#include "recording/writer/record_order.h"
#include "server/pathctl/suite_files.h"

namespace qelora::writer {

inline constexpr char kZeroDurationText[] = "Время записи равно 0";

/// A new folder from the folder service, else "signals" beside the program. It ends in "/".
QString NextRecordFolder(const QDateTime& start = QDateTime::currentDateTime());

/// Makes records on a thread of its own, so that nothing in the window can hold them up: a series goes on from folder
/// to folder by itself. The methods only queue their work, which is done in order; the signals come from other threads.
class Recorder : public QObject, private frame::CCustomQelThread {
  Q_OBJECT

 public:
  explicit Recorder(dataport::CDataportCtrl& port,
                    const platform::Clock& clock_through_sleep = platform::ClockThroughSleep());
  ~Recorder() override;

  /// What the next record holds. Whether there is a next one in a series also follows the latest order.
  void SetOrder(const Order& order);

  /// Begins a record a preamble before the moment `pressed`, in place of a running one.
  void StartRecordFiles(const QString& folder, std::chrono::steady_clock::time_point pressed);

  /// Ends the record or the series. When none runs, the scanner is told of `shown_folder` instead.
  void StopRecordFiles(const QString& shown_folder);

  /// Goes on in a new folder, with the channels of the latest order. Those that stay lose no sample by it.
  void Restart();

  /// Ends a running record as if its time were over, but a series goes on from the present.
  void CutShort();

  /// Ends the record and all threads. Returns when the files are on the disk.
  void Finish();

 signals:
  void Started(const QString& folder);
  void Progress(int seconds, int percent);
  /// Once for every record that has ended, other than by a new start.
  void Stopped();
  /// Nothing is being recorded any more.
  void Idle(bool failed);
  /// The record could not be begun or could not be kept.
  void Failed(const QString& text);
  /// The record goes on, but something is missing from it.
  void Warning(const QString& text);
  void OldRecordDeleted(const QString& folder);

 private:
  Next RunPass() override;
  void Post(std::function<void()> command);
  /// Runs `work`; when a file fails, ends all records and tells why.
  void Guarded(const std::function<void()>& work);
  void Fail(const QString& text);
  void RunCommands();

  /// Since the computer was started.
  double SleptSeconds() const;
  /// The channel time that the order's channels have reached.
  double PresentTime();
  double BeginBefore(double press_s);
  void Begin(const QString& folder, double begin_s);
  void BeginNow();
  void MakeRoom(const QString& folder);
  /// Nothing else of a deleted record is left behind.
  void ForgetDeletedRecord(const QString& folder);

  void Tick();
  void ReportProgress(const Record& record);
  bool IsSuccessorDue(const Record& record);
  double SuccessorBegin(const Record& record);
  QString SuccessorFolder();

  void CatchUp();
  void CloseAll();
  void StopAll();
  void Close(Record& record);
  void AppendFolderToScannerList(const QString& folder);

  dataport::CDataportCtrl& port_;
  const platform::Clock& clock_through_sleep_;

  std::mutex commands_mutex_;
  std::vector<std::function<void()>> commands_;

  SampleWriter disk_;
  Order order_;
  /// The last is the running one. Those before it only wait for a channel that is late.
  std::list<Record> records_;
  double slept_before_s_ = 0;  ///< The running record.
  QString last_folder_;
  double next_clock_look_s_ = 0;
  std::pair<int, int> shown_progress_;

  RecordOrder age_order_{pathctl::ConfigPath("writer_records.cfg")};
  /// Those that were made one by one.
  RecordOrder single_records_{pathctl::ConfigPath("writer_single_records.cfg")};
  DiskCleaner cleaner_;
  std::stop_source cleaning_stop_;
  // What may have to wait for the disk has a thread of its own.
  platform::JobThread naming_;
  platform::JobThread cleaning_;
  platform::JobThread scanner_notices_;
  platform::JobThread syncing_;
};

}  // namespace qelora::writer
