#pragma once

#include <QString>
#include <functional>
#include <optional>
#include <utility>

#include "frame/calc_thread.h"
#include "frame/result_queue.h"

namespace qelora::frame {

/// Runs an engine on a `CThreadCalc` for each job in turn, and brings the results to the thread that made it.
/// With `Delivery::kLatest` a job that has not begun gives way to the next.
template <typename Job, typename Result>
class CalcQueue {
 public:
  CalcQueue(QString name, Delivery delivery, std::function<Result(const Job&)> engine,
            std::function<void(const Result&)> receiver)
      : waiting_(delivery),
        engine_(std::move(engine)),
        results_(delivery, std::move(receiver)),
        thread_(std::move(name), [this] { return RunWaiting(); }) {}

  void Submit(Job job) {
    waiting_.Push(std::move(job));
    thread_.Resume();
  }

  /// Ends the thread. When it returns, all jobs are done and their results delivered.
  void Finish() {
    thread_.Stop();
    RunWaiting();
    results_.Flush();
  }

 private:
  int RunWaiting() {
    while (const std::optional<Job> job = waiting_.Take()) results_.Post(engine_(*job));
    return 0;
  }

  WaitingLine<Job> waiting_;
  const std::function<Result(const Job&)> engine_;
  ResultQueue<Result> results_;
  CThreadCalc thread_;
};

}  // namespace qelora::frame
