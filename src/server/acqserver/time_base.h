#pragma once

#include <QDateTime>
#include <cstdint>

#include "server/acqserver/server_block.h"

namespace qelora::acqserver {

TimeRecord ToTimeRecord(const QDateTime& moment);

/// When the modules are to start.
struct StartPlan {
  double channel_time_s = 0;      ///< Of their first sample.
  std::uint64_t start_ticks = 0;  ///< For QxSetStartTime; 0 starts them at once.
  bool moves_time_zero = false;
};

/// Keeps time zero in the block, and watches the GPS words that can move it.
class TimeBase {
 public:
  explicit TimeBase(const SharedState& state) : info_(state.info()), ledger_(state.ledger()) {}

  /// Whether a start time has been given since the last start, or the receiver has become usable: the modules should
  /// then start anew.
  bool GpsAsksForStart();

  /// Notes a start of the modules. Time zero is set when there is none, and moves to a start that GPS times, unless
  /// that only `resumes` after a stop request.
  StartPlan PlanStart(bool resumes);

  /// The channel time by the time that has passed since time zero. A step of the computer's clock does not move it.
  double Now() const;

 private:
  bool IsGpsUsable() const { return info_.gps_sync_enabled != 0 && info_.gps_satellites > 0; }

  ServerInfoS& info_;
  ClientLedger& ledger_;
  bool gps_was_enabled_ = false;
  bool start_is_due_ = false;
};

}  // namespace qelora::acqserver
