#pragma once

#include <QString>
#include <algorithm>
#include <span>

#include "frame/channel_list.h"

/// How long a sweep is, and how its read-outs are written.
namespace qelora::graphs {

struct TimeBase {
  double rate_hz = 1;
  double interval_s = 1;
  int length = 1;

  /// What the time axis spans: more than the interval when that holds too few samples.
  double Duration() const { return std::max(interval_s, length / rate_hz); }

  bool operator==(const TimeBase&) const = default;
};

/// The shortest interval of a decade; that of decade 0 is each program's own.
double ShortestInterval(int decade, double at_full_rate_s);

/// From one sweep to the next.
inline double UpdatePeriod(int update_index) {
  return update_index == 0 ? 0.1 : 1.0;
}

/// How many samples, at the first channel's rate in this decade, take at most `ring_share` of every ring that they are
/// read from. A faster channel fills its ring sooner.
int SamplesInRings(std::span<const float> rates_hz, int decade, double ring_share);

/// The sweep of that interval, which is shortened to `most` samples.
TimeBase FitTimeBase(float full_rate_hz, int decade, double interval_s, int fewest, int most);

/// Such as "t = %5.5f с".
QString TimeFormat(const TimeBase& base);
/// Such as "Sig_1 = %5.1f mV".
QString ValueFormat(const frame::ChannelInfo& channel);

}  // namespace qelora::graphs
