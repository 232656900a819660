#pragma once

#include <QtGlobal>
#include <optional>

namespace qelora::ethsetup {

/// Starts and ends the tray server without waiting for it. A host may ask for one right after the other, so a wish
/// that cannot be met yet is kept for the next `Follow`.
class BrokerControl {
 public:
  BrokerControl() { Follow(); }

  void Start();
  void Stop();
  /// Looks whether it runs.
  void Follow();

  /// Also while one that was started here is still loading.
  bool IsRunning() const { return is_running_; }
  bool IsStopping() const { return wants_stop_; }

 private:
  std::optional<qint64> started_;
  bool is_running_ = false;
  bool wants_stop_ = false;
  bool wants_start_ = false;
};

}  // namespace qelora::ethsetup
