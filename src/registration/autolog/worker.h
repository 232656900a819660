#pragma once

#include <QObject>
#include <QPointer>
#include <atomic>

#include "platform/job_thread.h"
#include "registration/autolog/session.h"

namespace qelora::autolog {

/// The thread that owns the session and does its jobs in turn. Call it on the window's thread, where its signals and
/// the ends of its jobs arrive too.
class Worker : public QObject {
  Q_OBJECT

 public:
  using Job = std::function<void(Session&)>;
  using Done = std::function<void()>;

  /// What becomes of a job that still waits when the program closes.
  enum class AtClose { kDrop, kFinish };

  explicit Worker(dataport::CDataportCtrl& port);
  /// Ends a copy at its next block, and waits for the thread.
  ~Worker() override;

  void Do(Job job, Done done = {}, AtClose at_close = AtClose::kDrop);
  /// A job for this very recorder. Should it be gone, the job is left out, but `done` is called.
  void DoOn(const RecorderEntry& recorder, Job job, Done done = {}, AtClose at_close = AtClose::kDrop);

  /// The same for a job with a result, which is the default one if the job is left out. `take` is called only while
  /// `receiver` lives.
  template <typename Result>
  void Fetch(const std::optional<RecorderEntry>& recorder, std::function<Result(Session&)> job, QObject* receiver,
             std::function<void(const Result&)> take, AtClose at_close = AtClose::kDrop) {
    const auto result = std::make_shared<Result>();
    const Job keep = [result, job](Session& session) { *result = job(session); };
    const Done hand_over = [result, take, alive = QPointer(receiver)] {
      if (alive) take(*result);
    };
    recorder ? DoOn(*recorder, keep, hand_over, at_close) : Do(keep, hand_over, at_close);
  }

  /// To the last `Asked`.
  void Answer(bool yes) { answer_ = yes ? Reply::kYes : Reply::kNo; }

 signals:
  void Failed(const QString& text);
  /// The thread waits for `Answer`.
  void Asked(const QString& question);
  void FolderChanged(const QString& folder);
  void Progressed(const qelora::autolog::TransferProgress& progress);
  void Listed(const qelora::autolog::CardListing& listing);

 private:
  enum class Reply { kNone, kYes, kNo };

  SessionEvents Events();
  bool Ask(const QString& question);

  std::stop_source stop_;
  std::atomic<Reply> answer_ = Reply::kNone;
  Session session_;
  platform::JobThread thread_;
};

}  // namespace qelora::autolog
