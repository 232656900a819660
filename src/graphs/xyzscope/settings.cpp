#include "graphs/xyzscope/settings.h"

#include <algorithm>
#include <cmath>

#include "activex/xychart/plane.h"
#include "server/shared/ring_layout.h"

namespace qelora::xyzscope {

graphs::TimeBase TimeBaseOf(const Settings& settings, const frame::ChannelList& channels) {
  constexpr int kFewestSamples = 2;
  std::array<float, kAxes> rates_hz;
  for (int axis = 0; axis < kAxes; ++axis) rates_hz[axis] = channels[settings.channels[axis]].rate_hz;
  const int most = std::min(graphs::SamplesInRings(rates_hz, settings.decade, server::kReadableRingShare),
                            server::kRingSizes[0] / 2);
  return graphs::FitTimeBase(rates_hz[0], settings.decade, settings.interval_s, kFewestSamples, most);
}

void Validate(Settings& settings, const frame::ChannelList& channels) {
  constexpr double kShortestS = 0.001;
  for (int axis = 0; axis < kAxes; ++axis) {
    AxisRange& range = settings.ranges[axis];
    if (!std::isfinite(range.bottom + range.span) || range.span <= 0) range = kNoRange;
  }
  frame::Limit(settings.decade, 0, server::kDecades - 1);
  frame::Limit(settings.interval_s, graphs::ShortestInterval(settings.decade, kShortestS), HUGE_VAL);
  settings.interval_s = TimeBaseOf(settings, channels).interval_s;
  frame::Limit(settings.view, 0, xychart::kPlanes.size() - 1);
  settings.square_scale = settings.square_scale == 1;
  settings.update_index = settings.update_index != 0;
}

}  // namespace qelora::xyzscope
