#include "graphs/multiscope/settings.h"

#include <algorithm>
#include <cmath>

#include "graphs/common/time_base.h"
#include "server/shared/ring_layout.h"

namespace qelora::multiscope {

void Validate(Settings& settings, const frame::ChannelList& channels, int most_windows) {
  using frame::Limit;
  constexpr double kShortestS = 0.00001;
  Limit(settings.window_count, 1, std::max(std::min({most_windows, channels.Count(), kMostWindows}), 1));
  settings.combined = settings.combined != 0 && settings.window_count > 1;

  Limit(settings.decade, 0, server::kDecades - 1);
  const double shortest_s = graphs::ShortestInterval(settings.decade, kShortestS);
  if (!(settings.interval_s >= shortest_s)) settings.interval_s = shortest_s;
  settings.update_index = settings.update_index != 0;

  Limit(settings.offset_percent, 0, 100);
  settings.trigger_on = settings.trigger_on != 0;
  Limit(settings.trigger_window, 0, settings.window_count - 1);
  Limit(settings.slope, Slope::kRising, Slope::kFalling);

  Limit(settings.x_start, -1, 1);
  if (!(settings.x_width > 0)) settings.x_width = 1;
  for (int window = 0; window < kMostWindows; ++window) {
    if (std::isfinite(settings.y_bottom[window] + settings.y_height[window]) && settings.y_height[window] > 0) continue;
    settings.y_bottom[window] = Settings{}.y_bottom[window];
    settings.y_height[window] = Settings{}.y_height[window];
  }
  Limit(settings.line_type, kStraightLines, kStraightLines + 2);
  settings.joint_y = settings.joint_y != 0;
  settings.point_markers = settings.point_markers != 0;
}

void SetWindowCount(Settings& settings, int count) {
  count = std::clamp(count, 1, kMostWindows);
  for (int window = settings.window_count; window < count; ++window) {
    ChooseChannel(settings, window, settings.channels[window - 1] + 1);
  }
  settings.window_count = count;
}

void ChooseChannel(Settings& settings, int window, int channel) {
  settings.channels[window] = channel;
  settings.channel_ids[window] = frame::kUnknownChannelId;
}

}  // namespace qelora::multiscope
