#include "server/acqserver/time_base.h"

#include <algorithm>
#include <cmath>

#include "server/acqserver/journal.h"
#include "server/shared/uptime.h"

namespace qelora::acqserver {
namespace {

constexpr std::int64_t kSecondsFrom1601To1970 = 11'644'473'600;
constexpr std::uint64_t kTicksPerSecond = 10'000'000;
constexpr std::uint64_t kLatestGpsTimeS = std::uint64_t{1} << 37;

/// Stands for the number of satellites when a client gave the start time itself.
constexpr std::int32_t kTimeWasGiven = 256;

/// By so much a receiver seems to be behind a computer whose clock is right: its time takes that long to arrive.
constexpr double kLongestSentenceS = 0.5;

/// The modules must hear of a start at least so long before it.
constexpr double kLeastNoticeS = 0.5;

QDateTime FromSeconds(double since_1970_s) {
  return QDateTime::fromMSecsSinceEpoch(std::llround(since_1970_s * 1000));
}

/// The modules did not wait for the start.
void JournalMissed(std::int64_t start_s, double now_s, bool was_in_vain = false) {
  constexpr double kFarS = 30;  // A module waits for a minute at most, by a clock that may be seconds off.
  const QString start = QDateTime::fromSecsSinceEpoch(start_s).toString("dd.MM.yyyy HH:mm:ss");
  const double ahead_s = static_cast<double>(start_s) - now_s;
  const char* const reason = was_in_vain && ahead_s > 0 ? " выдержать некому"
                             : ahead_s > kFarS          ? " слишком далеко"
                                                        : " уже прошло";
  JournalError("acqserver: время пуска " + start + reason + ", модули запущены сразу");
}

}  // namespace

TimeRecord ToTimeRecord(const QDateTime& moment) {
  const QDateTime local = moment.toLocalTime();
  TimeRecord record{};
  record.milliseconds = static_cast<std::uint16_t>(local.time().msec());
  record.seconds = (local.toMSecsSinceEpoch() - record.milliseconds) / 1000;
  record.daylight = local.isDaylightTime();
  // Minutes west of Greenwich, in winter.
  record.zone_minutes = static_cast<std::uint16_t>(record.daylight * 60 - local.offsetFromUtc() / 60);
  return record;
}

bool TimeBase::GpsAsksForStart() {
  if (info_.start_utc_time != 0) {
    info_.gps_satellites = kTimeWasGiven;
    info_.gps_sync_enabled = 1;
    start_is_due_ = true;
  }
  const bool was_enabled = std::exchange(gps_was_enabled_, info_.gps_sync_enabled != 0);
  start_is_due_ |= !was_enabled && IsGpsUsable();
  return start_is_due_;
}

StartPlan TimeBase::PlanStart(bool resumes, bool has_source, const std::function<void()>& forget_samples) {
  start_is_due_ = false;
  first_code_uptime_s_.reset();
  lag_ = {};
  const double uptime_s = UptimeSeconds();
  const bool has_lost_source = std::exchange(plan_has_source_, has_source) && !has_source;
  if (has_lost_source && awaited_start_s_ != 0) {
    // Its time means nothing to the others, and without a fix it would begin beside them.
    EndRequest();
    needs_time_zero_ |= plan_.moves_time_zero;
    JournalMissed(std::exchange(awaited_start_s_, 0), SourceTimeAt(uptime_s), true);
  }
  const bool has_time_zero = !std::exchange(needs_time_zero_, false) && info_.start_time.seconds != 0;
  // Where time zero stays, a start that has passed in a stop request is an ordinary restart of all modules together.
  const bool moves_to_start = AwaitsTimeZero() || !(resumes && source_offset_s_);
  const bool is_asked = info_.start_utc_time != 0 || IsGpsUsable();
  // The computer's clock may have been set since it timed a start, and time codes may come from a clock that never was.
  if (!has_source && !offset_is_sources_ && is_asked && moves_to_start) source_offset_s_.reset();
  if (source_offset_s_ && (!has_time_zero || (is_asked && moves_to_start))) {
    *source_offset_s_ += std::exchange(source_set_s_, 0);
  }
  const double now_s = SourceTimeAt(uptime_s);
  // A given time holds even if a client has cleared the other words while the modules were being stopped.
  std::int64_t start_s = std::min(info_.start_utc_time.Exchange(0), kLatestGpsTimeS);
  if (start_s == 0 && awaited_start_s_ > now_s + kLeastNoticeS) start_s = awaited_start_s_;
  const bool is_new_to_source = has_source && !has_time_zero && source_offset_s_ && !has_given_up_;
  if (start_s == 0 && (awaited_start_s_ != 0 || is_new_to_source || IsGpsUsable())) {
    start_s =
        std::llround(now_s + kLeastNoticeS) + (IsGpsUsable() ? std::max<std::int64_t>(info_.gps_advance_s, 1) : 1);
  }
  if (start_s != 0 && has_time_zero && !moves_to_start && static_cast<double>(start_s) < now_s + kLeastNoticeS) {
    EndRequest();
    JournalMissed(std::exchange(start_s, 0), now_s);
  }
  awaited_start_s_ = start_s;
  has_given_up_ = false;
  planned_uptime_s_ = uptime_s;

  plan_ = {};
  if (start_s != 0) plan_.start_ticks = (start_s + kSecondsFrom1601To1970) * kTicksPerSecond;
  // Without a source the modules wait by the computer's clock, while the time may be that of a receiver elsewhere.
  const double clock_ahead_s = has_source ? 0 : ComputerTimeAt(uptime_s) - now_s;
  if (start_s != 0 && (source_offset_s_ || std::abs(clock_ahead_s) > kLongestSentenceS)) {
    plan_.start_ticks += std::llround(clock_ahead_s * kTicksPerSecond);
  }
  plan_.moves_time_zero = !has_time_zero || (start_s != 0 && moves_to_start);
  if (plan_.moves_time_zero) {
    forget_samples();
    SetTimeZero(start_s != 0 ? static_cast<double>(start_s) : now_s, uptime_s);
    if (start_s != 0) AwaitBegin(uptime_s, true);
  } else {
    plan_.channel_time_s = start_s != 0 ? static_cast<double>(start_s) - info_.start_time.InSeconds() : Now();
    info_.latest_start_time = ToTimeRecord(FromSeconds(start_s != 0 ? static_cast<double>(start_s) : now_s));
  }
  return plan_;
}

void TimeBase::BeginAtOnce() {
  if (plan_.start_ticks != 0 || !plan_.moves_time_zero) return;
  const double uptime_s = UptimeSeconds();
  SetTimeZero(SourceTimeAt(uptime_s), uptime_s);
}

void TimeBase::StandBeforeStart(double uptime_s) {
  constexpr double kNoticeS = 0.1;
  if (!AwaitsTimeZero()) return;
  ledger_.time_zero_uptime_s = std::max(ledger_.time_zero_uptime_s.Load(), uptime_s + kNoticeS);
}

void TimeBase::AwaitBegin(double uptime_s, bool expects_modules) {
  constexpr double kLongestWaitS = 75;     // Modules wait for up to a minute.
  constexpr double kLongestAbsenceS = 10;  // One whose link was cut is back by then, and one in brief use let go.
  StandBeforeStart(uptime_s);
  const double passed_s = SourceTimeAt(uptime_s) - static_cast<double>(awaited_start_s_);
  const bool is_for_nobody = !expects_modules && passed_s > kLongestAbsenceS;
  if (awaited_start_s_ == 0 || (uptime_s < planned_uptime_s_ + kLongestWaitS && !is_for_nobody)) return;
  JournalError("acqserver: модули не начали работу в назначенное время, все запускаются сразу");
  info_.gps_sync_enabled = 0;
  needs_time_zero_ = true;
  awaited_start_s_ = 0;
  has_given_up_ = start_is_due_ = true;
}

void TimeBase::NoteBegin(const TimedBegin& begin) {
  const std::int64_t start_s = std::exchange(awaited_start_s_, 0);
  EndRequest();
  if (begin.was_late) {
    JournalMissed(start_s, SourceTimeAt(begin.uptime_s), begin.was_in_vain);
    // The samples of all bear the first one's time. A start without a time puts each in its place.
    start_is_due_ |= begin.took_turns;
    if (!plan_.moves_time_zero) return;
    SetTimeZero(SourceTimeAt(begin.uptime_s), begin.uptime_s);
    if (begin.took_turns) {
      needs_time_zero_ = true;
      has_given_up_ = true;
    }
    return;
  }
  offset_is_sources_ |= plan_has_source_;
  source_offset_s_ = static_cast<double>(start_s) - begin.uptime_s;
  source_set_s_ = 0;
  ledger_.time_zero_uptime_s = begin.uptime_s - plan_.channel_time_s;
  ledger_.has_outside_time = 1;
  heard_uptime_s_ = begin.uptime_s;
}

void TimeBase::EndRequest() {
  info_.gps_sync_enabled = 0;  // Later restarts are not timed.
  gps_was_enabled_ = false;
}

void TimeBase::FollowTimeCodes(const TimeCodeNews& codes, double uptime_s) {
  constexpr double kSettlingS = 2.5;
  constexpr double kObservationS = 10;
  constexpr double kLargestDriftS = 500e-6 * kObservationS;  // The system slews a clock no faster.
  if (ledger_.has_outside_time == 0) {
    // Time zero gets another name, and no module leaves the others. Those of the first module count, which may have
    // begun just after the second that others have told. Else the codes of all come within moments.
    const double all_heard_s = codes.is_first ? 0.1 : 1.1;
    if (!first_code_uptime_s_) first_code_uptime_s_ = uptime_s;
    if (uptime_s < *first_code_uptime_s_ + all_heard_s) return;
    first_code_uptime_s_.reset();
    const double zero_s = info_.start_time.InSeconds() + codes.lead_s;
    const std::int64_t zero_ms = std::llround(zero_s * 1000);
    info_.start_time.seconds = zero_ms / 1000;
    info_.start_time.milliseconds = static_cast<std::uint16_t>(zero_ms % 1000);
    source_offset_s_ = zero_s - ledger_.time_zero_uptime_s;
    ledger_.has_outside_time = 1;
    heard_uptime_s_ = uptime_s;
    return;
  }

  // A module that is lost or held up may stand still for as long as a client keeps it from starting anew.
  if (codes.reached_s == std::exchange(lag_.reached_s, codes.reached_s)) return;
  heard_uptime_s_ = uptime_s;
  lag_.least_s = std::min(lag_.least_s, ChannelTimeAt(uptime_s) - codes.reached_s);
  if (lag_.until_uptime_s == 0) lag_.until_uptime_s = uptime_s + kSettlingS;
  if (uptime_s < lag_.until_uptime_s) return;
  if (lag_.usual_s) {
    const double strayed_s = std::clamp(lag_.least_s - *lag_.usual_s, -kLargestDriftS, kLargestDriftS);
    CorrectSteadyClock(-strayed_s);
  } else if (std::exchange(lag_.is_settled, true)) {
    lag_.usual_s = lag_.least_s;
  }
  lag_.least_s = std::numeric_limits<double>::infinity();
  lag_.until_uptime_s = uptime_s + kObservationS;
}

void TimeBase::FollowSource(const SourceNews& news, double uptime_s) {
  heard_uptime_s_ = uptime_s;
  CorrectSteadyClock(news.gained_s);
  source_set_s_ += news.set_s;
}

void TimeBase::ForgetSilentSource(double uptime_s) {
  constexpr double kLongestSilenceS = 3600;  // The steady clock strays by less than half a second.
  if (ledger_.has_outside_time == 0 || uptime_s < heard_uptime_s_ + kLongestSilenceS) return;
  source_offset_s_.reset();
  offset_is_sources_ = false;
  ledger_.has_outside_time = 0;
}

void TimeBase::CorrectSteadyClock(double gained_s) {
  ledger_.time_zero_uptime_s = ledger_.time_zero_uptime_s - gained_s;
  if (source_offset_s_) *source_offset_s_ += gained_s;
}

double TimeBase::Now() const {
  return ChannelTimeAt(UptimeSeconds());
}

double TimeBase::ComputerTimeAt(double uptime_s) {
  return static_cast<double>(QDateTime::currentMSecsSinceEpoch()) / 1000 - (UptimeSeconds() - uptime_s);
}

double TimeBase::SourceTimeAt(double uptime_s) const {
  if (source_offset_s_) return uptime_s + *source_offset_s_;
  return ComputerTimeAt(uptime_s) - (info_.gps_satellites > 0 ? info_.gps_shift_s.Load() : 0);
}

void TimeBase::SetTimeZero(double since_1970_s, double uptime_s) {
  info_.start_time = info_.latest_start_time = ToTimeRecord(FromSeconds(since_1970_s));
  ledger_.time_zero_uptime_s = uptime_s;
  ledger_.has_outside_time = source_offset_s_.has_value();
}

}  // namespace qelora::acqserver
