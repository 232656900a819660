#include "viewer/recbrowse/archive/refinement.h"

#include <cmath>

#include "platform/numbers.h"

namespace qelora::recbrowse {
namespace {

constexpr double kSmallShare = 0.3;
constexpr double kLargeShare = 0.8;
constexpr double kFewPoints = 10;

/// Asks for `length_s` around a moment, counted from the start of `request`. That start is a whole second, so what is
/// asked for begins up to a second earlier, and ends where it should.
void AskAround(SignalDescriptor& request, double centre_s, double length_s) {
  const double from_s = static_cast<double>(request.start_time) + centre_s - length_s / 2;
  request.start_time = WholeSeconds(std::floor(from_s));
  request.duration_s = length_s + (from_s - std::floor(from_s));
}

void Narrow(SignalDescriptor& request, double centre_s, double span_s) {
  constexpr double kWantedPoints = 3000;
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
  AskAround(request, centre_s, kLengthInSpans * span_s);
}

void Widen(SignalDescriptor& request) {
  const double old_interval_s = request.PointInterval();
  if (!request.IsAveraged()) request.averaging |= static_cast<unsigned>(Averaging::kMax);
  request.aver_time_s = NiceDuration(2 * old_interval_s);
  AskAround(request, request.duration_s / 2, request.duration_s * request.aver_time_s / old_interval_s);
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
  const double centre_s = (from + to) / 2 * shown.duration_s;
  const double interval_s = shown.PointInterval();
  if (shown.IsAveraged() && (share < kSmallShare || (span_s / interval_s < kFewPoints && share < kLargeShare))) {
    Narrow(shown, centre_s, span_s);
  } else if (share > kLargeShare && kFewPoints * interval_s < channel.duration_s) {
    Widen(shown);
  } else {
    AskAround(shown, centre_s, shown.duration_s);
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
