#include "viewer/recbrowse/archive/refinement.h"

#include "platform/numbers.h"

namespace qelora::recbrowse {
namespace {

constexpr double kSmallShare = 0.3;
constexpr double kLargeShare = 0.8;
constexpr double kFewPoints = 10;

void MoveStart(SignalDescriptor& request, double by_s) {
  request.start_time = WholeSeconds(static_cast<double>(request.start_time) + by_s);
}

void Narrow(SignalDescriptor& request, double start_s, double span_s) {
  constexpr double kWantedPoints = 3000;
  constexpr double kMarginShare = 0.3;
  constexpr double kLengthInSpans = 1.6;
  double interval_s = request.PointInterval();
  if (interval_s * request.frq_hz >= 2) {
    const std::int64_t samples = NiceCount(WholeSeconds(span_s / kWantedPoints * request.frq_hz));
    interval_s = samples > 0 ? NiceDuration(static_cast<double>(samples) / request.frq_hz) : 1 / request.frq_hz;
  }
  if (interval_s <= 2 / request.frq_hz) {
    request.averaging = 0;
    interval_s = 0;
  }
  request.aver_time_s = interval_s;
  MoveStart(request, start_s);
  MoveStart(request, -kMarginShare * span_s);
  request.duration_s = kLengthInSpans * span_s;
}

void Widen(SignalDescriptor& request) {
  const double old_interval_s = request.PointInterval();
  if (!request.IsAveraged()) request.averaging |= static_cast<unsigned>(Averaging::kMax);
  request.aver_time_s = NiceDuration(2 * old_interval_s);
  request.duration_s *= request.aver_time_s / old_interval_s;
  MoveStart(request, -request.duration_s / 4);
}

QString AveragingTimeText(double time_s) {
  using platform::FormatNumber;
  if (time_s > 60) return ClockText(time_s);
  if (time_s >= 1) return FormatNumber(u"%gс", time_s);
  if (time_s >= 1e-3) return FormatNumber(u"%gмс", time_s * 1e3);
  return time_s >= 1e-6 ? FormatNumber(u"%gмкс", time_s * 1e6) : FormatNumber(u"%fс", time_s);
}

}  // namespace

SignalDescriptor RefineRequest(SignalDescriptor shown, const SignalDescriptor& channel, double from, double to) {
  const double share = to - from;
  const double span_s = share * shown.duration_s;
  const double interval_s = shown.PointInterval();
  if (shown.IsAveraged() && (share < kSmallShare || (span_s / interval_s < kFewPoints && share < kLargeShare))) {
    Narrow(shown, from * shown.duration_s, span_s);
  } else if (share > kLargeShare && kFewPoints * interval_s < channel.duration_s) {
    Widen(shown);
  } else {
    MoveStart(shown, ((from + to) / 2 - 0.5) * shown.duration_s);
  }
  return shown;
}

std::int64_t NiceCount(std::int64_t count) {
  if (count < 10) return count;
  std::int64_t power = 10;
  while (power <= count / 10) power *= 10;
  const std::int64_t second_digit = count / (power / 10) % 10;
  return count / power * power + (second_digit > 7 ? power : second_digit >= 3 ? power / 2 : 0);
}

double NiceDuration(double time_s) {
  constexpr double kRoundTimesS[] = {31536000, 2592000, 604800, 86400, 7200, 3600, 120, 60, 30, 1, 0.1};
  for (const double round_s : kRoundTimesS) {
    if (time_s > round_s && time_s < 2 * round_s) return round_s;
  }
  return time_s;
}

QString ImportTitle(const SignalDescriptor& signal) {
  if (!signal.IsAveraged()) return signal.channel_name;
  return signal.channel_name + ' ' + signal.AveragingName() + " за " + AveragingTimeText(signal.aver_time_s);
}

}  // namespace qelora::recbrowse
