#pragma once

#include <QObject>
#include <QString>
#include <functional>

#include "frame/qel_thread.h"
#include "frame/result_queue.h"

namespace qelora::frame {

/// Runs a job once for each `Resume`. Calls that come while the job runs make it run once more.
class CThreadCalc : public QObject, public CCustomQelThread {
  Q_OBJECT

 public:
  /// The job fails by returning a negative number.
  CThreadCalc(QString name, std::function<int()> job);
  ~CThreadCalc() override;

 signals:
  // Both are emitted on the owner's thread.
  void Done(int result);
  void Failed(int result, const QString& name);

 private:
  Next RunPass() override;
  void Announce(int result);

  const QString name_;
  const std::function<int()> job_;
  ResultQueue<int> results_{Delivery::kEvery, this, &CThreadCalc::Announce};
};

}  // namespace qelora::frame
