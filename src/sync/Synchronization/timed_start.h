#pragma once

#include <cstdint>

#include "server/dataport/dataport.h"

namespace qelora::synchronization {

/// Serves the user's request for a start of all modules on one second: once, and again when a module has been away.
class TimedStart {
 public:
  explicit TimedStart(dataport::CDataportCtrl& port) : port_(port) {}

  void SetRequest(bool requested, int advance_s);
  bool IsPending() const { return requested_ && !armed_; }
  /// Asks the server to start the modules `advance_s` after this time of theirs.
  void Arm(std::int64_t module_time_s);
  void Repeat() { armed_ = false; }

 private:
  dataport::CDataportCtrl& port_;
  bool requested_ = false;
  bool armed_ = false;
  int advance_s_ = 0;
};

}  // namespace qelora::synchronization
