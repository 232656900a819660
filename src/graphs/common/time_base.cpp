#include "graphs/common/time_base.h"

#include <limits>

#include "frame/aligned_read.h"
#include "frame/value_format.h"
#include "platform/format_literal.h"
#include "server/dataport/source_decade.h"

namespace qelora::graphs {

double ShortestInterval(int decade, double at_full_rate_s) {
  const double shortest_s[server::kDecades] = {at_full_rate_s, 0.01, 0.1, 1, 1};
  return shortest_s[decade];
}

int SamplesInRings(std::span<const float> rates_hz, int decade, double ring_share) {
  double most = std::numeric_limits<int>::max();
  for (const float rate_hz : rates_hz) {
    const float ratio = rate_hz > 0 && rates_hz[0] > 0 ? rate_hz / rates_hz[0] * server::kDecadeFactors[decade] : 1;
    const int source = dataport::SourceDecade(ratio);
    const double step = double{ratio} / server::kDecadeFactors[source];
    const double readable = frame::LongestAligned(rate_hz, rates_hz[0], decade);
    most = std::min({most, ring_share * server::kRingSizes[source] / step, readable});
  }
  return static_cast<int>(most);
}

TimeBase FitTimeBase(float full_rate_hz, int decade, double interval_s, int fewest, int most) {
  const double rate_hz = (full_rate_hz > 0 ? double{full_rate_hz} : 1) / server::kDecadeFactors[decade];
  interval_s = std::min(interval_s, std::max(most, fewest) / rate_hz);
  return {rate_hz, interval_s, std::max(static_cast<int>(frame::WholeSamples(interval_s * rate_hz)), fewest)};
}

QString TimeFormat(const TimeBase& base) {
  return "t = " + frame::DigitsFor(base.Duration(), base.Duration() / base.length, frame::kChartDigits).Conversion() +
         " с";
}

QString ValueFormat(const frame::ChannelInfo& channel) {
  const frame::Digits digits =
      frame::DigitsFor(std::abs(channel.middle) + channel.max_level, channel.min_level, frame::kChartDigits);
  return platform::AsLiteral(channel.name) + " = " + digits.Conversion() + " " + platform::AsLiteral(channel.unit);
}

}  // namespace qelora::graphs
