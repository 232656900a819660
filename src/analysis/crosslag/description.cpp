#include "analysis/crosslag/description.h"

#include <algorithm>

#include "analysis/common/options.h"
#include "frame/value_format.h"

namespace qelora::crosslag {

double Description::RateHz() const {
  return analysis::DecadeRate(channels[0].rate_hz > 0 ? channels[0].rate_hz : 1, settings.decade);
}

analysis::Range Description::Axis() const {
  const double longest_delay_s = settings.length / 4 / RateHz();
  // A source that moves by some way changes the difference of its two paths by twice as much.
  const double half = longest_delay_s * (settings.distance ? settings.sound_speed / 2 : 1000);
  return {(settings.distance ? settings.zero_offset_m : 0) - half, 2 * half};
}

QString Description::LevelFormat() const {
  frame::Digits digits = frame::DigitsFor(channels[0].max_level + shift, channels[0].min_level, frame::kChartDigits);
  // A product needs twice the decimals of a channel.
  digits.decimals = std::min(2 * digits.decimals + 1, frame::kChartDigits);
  return digits.Conversion() + ' ' + Unit();
}

CorrelationPlan Description::Plan() const {
  return {.length = settings.length,
          .rate_hz = RateHz(),
          .lower_edge_hz = settings.band_filter ? settings.lower_edge_hz : 0,
          .upper_edge_hz = settings.band_filter ? settings.upper_edge_hz : 0,
          .compensates_peak = settings.compensation != 0,
          .removes_lines = settings.line_filter != 0,
          .inverts = settings.inversion != 0};
}

bool Description::HasSameChannels(const Description& other) const {
  return std::ranges::equal(channels, other.channels, {}, &frame::ChannelInfo::Signal, &frame::ChannelInfo::Signal);
}

bool Description::HasSamePoints(const Description& other) const {
  return HasSameChannels(other) && settings.length == other.settings.length &&
         settings.decade == other.settings.decade && RateHz() == other.RateHz();
}

}  // namespace qelora::crosslag
