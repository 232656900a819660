#include "server/acqserver/time_base.h"

#include <algorithm>
#include <cmath>

#include "server/shared/uptime.h"

namespace qelora::acqserver {
namespace {

constexpr std::int64_t kSecondsFrom1601To1970 = 11'644'473'600;
constexpr std::uint64_t kTicksPerSecond = 10'000'000;
constexpr std::uint64_t kLatestGpsTimeS = std::uint64_t{1} << 37;

/// Stands for the number of satellites when a client gave the start time itself.
constexpr std::int32_t kTimeWasGiven = 256;

double SecondsBetween(TimeRecord from, TimeRecord to) {
  return static_cast<double>(to.seconds - from.seconds) + (to.milliseconds - from.milliseconds) / 1000.0;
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

StartPlan TimeBase::PlanStart(bool resumes) {
  start_is_due_ = false;
  StartPlan plan;
  const QDateTime now = QDateTime::currentDateTime();
  QDateTime start = now;
  // A given time holds even if a client has cleared the other words while the modules were being stopped.
  const std::uint64_t given_s = std::min(info_.start_utc_time.Exchange(0), kLatestGpsTimeS);
  const bool is_timed = given_s != 0 || IsGpsUsable();
  if (is_timed) {
    const std::int64_t start_s = given_s != 0 ? given_s : start.toSecsSinceEpoch() + info_.gps_advance_s;
    start = QDateTime::fromSecsSinceEpoch(start_s);
    plan.start_ticks = (start_s + kSecondsFrom1601To1970) * kTicksPerSecond;
  }
  const TimeRecord latest = ToTimeRecord(start);
  info_.latest_start_time = latest;
  plan.moves_time_zero = info_.start_time.seconds == 0 || (is_timed && !resumes);
  if (plan.moves_time_zero) {
    info_.start_time = latest;
    ledger_.time_zero_uptime_s = UptimeSeconds() + static_cast<double>(now.msecsTo(start)) / 1000;
    ledger_.has_outside_time = is_timed;
  } else {
    plan.channel_time_s = is_timed ? SecondsBetween(info_.start_time, latest) : Now();
  }
  return plan;
}

double TimeBase::Now() const {
  constexpr double kStepsPerS = 1000;  // As fine as the time records.
  return std::round((UptimeSeconds() - ledger_.time_zero_uptime_s) * kStepsPerS) / kStepsPerS;
}

}  // namespace qelora::acqserver
