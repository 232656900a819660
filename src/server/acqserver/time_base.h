#pragma once

#include <QDateTime>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>

#include "server/acqserver/server_block.h"

namespace qelora::acqserver {

TimeRecord ToTimeRecord(const QDateTime& moment);

/// When the modules are to start.
struct StartPlan {
  double channel_time_s = 0;      ///< Of their first sample.
  std::uint64_t start_ticks = 0;  ///< For QxSetStartTime; 0 starts them at once.
  bool moves_time_zero = false;
};

/// How the modules began that were given a start time.
struct TimedBegin {
  double uptime_s = 0;       ///< By `UptimeSeconds`.
  bool was_late = false;     ///< They were told after that time, and began at once.
  bool took_turns = false;   ///< Then each began noticeably later than the one before.
  bool was_in_vain = false;  ///< None of them can wait for a time.
};

/// How late the samples of a source's time come at best, over stretches of some seconds. It hardly changes, so that a
/// change tells how far the steady clock has strayed from the source.
struct SourceLag {
  double until_uptime_s = 0;
  double reached_s = 0;  ///< The newest sample's time.
  double least_s = std::numeric_limits<double>::infinity();
  std::optional<double> usual_s;
  bool is_settled = false;  ///< The first codes after a start correct it.
};

/// What a module's time codes say of its channels.
struct TimeCodeNews {
  double lead_s = 0;     ///< By how much their source is ahead of the server's time.
  double reached_s = 0;  ///< The time of the newest sample, by the source.
  bool is_first = true;  ///< No module before it in the list may have yet to send one.
};

/// What a source of time has told since it was last heard.
struct SourceNews {
  double gained_s = 0;  ///< On the steady clock.
  double set_s = 0;     ///< By how much it was set.
};

/// Keeps time zero in the block, and watches the GPS words that can move it.
///
/// One relation names all moments: the steady clock is `source_offset_s_` behind the source of time, a receiver or a
/// PTP clock, as soon as that has timed a start. Until then the computer's clock stands in for it. The relation
/// outlives restarts and playback.
class TimeBase {
 public:
  explicit TimeBase(const SharedState& state) : info_(state.info()), ledger_(state.ledger()) {}

  /// Whether a start time has been given since the last start, or the receiver has become usable: the modules should
  /// then start anew.
  bool GpsAsksForStart();

  /// Notes a start of the modules. Time zero is set when there is none, and moves to a start that GPS times, unless
  /// that only `resumes` after a stop request. Modules that have a source of time start by it after playback too.
  /// Before time zero moves, `forget_samples` is called: none may ever stand in the new time.
  StartPlan PlanStart(
      bool resumes, bool has_source, const std::function<void()>& forget_samples = [] {});

  /// The modules are ready, and begin now unless the start has a time: time zero is here if it moves.
  void BeginAtOnce();

  /// Until the planned start has come, channel time stands just before it, also while the modules are held.
  void StandBeforeStart(double uptime_s);
  /// When the start never comes, another one is due. Where no module is expected to begin that is known soon after its
  /// second.
  void AwaitBegin(double uptime_s, bool expects_modules);
  /// The modules have begun: from now on the source's time is known.
  void NoteBegin(const TimedBegin& begin);

  /// In every cycle with time codes: the first of them tell the source's time, and the others keep the steady clock by
  /// it.
  void FollowTimeCodes(const TimeCodeNews& codes, double uptime_s);

  /// Where no time codes come, a source that has timed a start keeps the steady clock all the same: it has gained so
  /// much since it was last heard. Where it was set, the channels keep their time until time zero moves.
  void FollowSource(const SourceNews& news, double uptime_s);
  bool GoesBySource() const { return ledger_.has_outside_time != 0; }
  /// Without a source for long, the computer's clock names the time again.
  void ForgetSilentSource(double uptime_s);

  /// The channel time by the time that has passed since time zero. A step of the computer's clock does not move it.
  double Now() const;
  double ChannelTimeAt(double uptime_s) const { return uptime_s - ledger_.time_zero_uptime_s; }

 private:
  void EndRequest();
  bool AwaitsTimeZero() const { return plan_.moves_time_zero && awaited_start_s_ != 0; }
  bool IsGpsUsable() const { return info_.gps_sync_enabled != 0 && info_.gps_satellites > 0; }
  /// These are since 1970.
  static double ComputerTimeAt(double uptime_s);
  double SourceTimeAt(double uptime_s) const;
  void SetTimeZero(double since_1970_s, double uptime_s);
  void CorrectSteadyClock(double gained_s);

  ServerInfoS& info_;
  ClientLedger& ledger_;
  std::optional<double> source_offset_s_;
  bool offset_is_sources_ = false;  ///< A source has timed a start itself.
  double source_set_s_ = 0;         ///< Since then.
  double heard_uptime_s_ = 0;       ///< When the source last told its time.
  StartPlan plan_;
  std::int64_t awaited_start_s_ = 0;  ///< The planned start, since 1970, while it has not come.
  SourceLag lag_;
  std::optional<double> first_code_uptime_s_;
  double planned_uptime_s_ = 0;
  bool plan_has_source_ = false;
  bool has_given_up_ = false;
  /// The next start sets it anew. Until then the channels keep the one that they have.
  bool needs_time_zero_ = false;
  bool gps_was_enabled_ = false;
  bool start_is_due_ = false;
};

}  // namespace qelora::acqserver
