#pragma once

#include <QString>

#include "activex/unit/unit_host.h"
#include "support/client/client.h"
#include "support/remote/remote_window.h"
#include "support/steady/rows.h"
#include "support/watch/watch.h"

namespace qelora::test {

/// A copy of a program that its host, or else its user, has told to measure the row's signals, or the channels that
/// bear their names behind `prefix`, with all that it gives.
class HostedCopy {
 public:
  /// Waits until it has been told all.
  HostedCopy(const Row& row, Client& client, const QString& prefix = {});

  void Look();
  Watch& watch() { return watch_; }
  qint64 ProcessId() const { return host_.ProcessId(); }

  /// What a result file holds that is saved now.
  double Save();

 private:
  qint64 Start(const char* program);

  const Row& row_;
  unit::UnitHost host_;
  RemoteWindow window_;
  Watch watch_;
};

}  // namespace qelora::test
