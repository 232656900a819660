#pragma once

#include <cstdint>
#include <optional>

#include "platform/clock.h"
#include "server/dataport/dataport.h"

namespace qelora::synchronization {

/// Serves the user's request for a start of all modules on one second: once, and again when a module has been away.
class TimedStart {
 public:
  TimedStart(dataport::CDataportCtrl& port, const platform::Clock& clock) : port_(port), clock_(clock) {}

  void SetRequest(bool requested, int advance_s);
  bool IsPending() const { return requested_ && !armed_; }
  /// Asks the server to start the modules `advance_s` after this time of theirs.
  void Arm(std::int64_t module_time_s);
  void Repeat() { armed_ = false; }
  /// Once the start has passed, tells the server not to time its later restarts.
  void Poll();

 private:
  dataport::CDataportCtrl& port_;
  const platform::Clock& clock_;
  bool requested_ = false;
  bool armed_ = false;
  int advance_s_ = 0;
  std::optional<platform::Clock::SteadyTime> start_;
};

}  // namespace qelora::synchronization
