#include "graphs/stripchart/channel_clocks.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "graphs/stripchart/recorder.h"

namespace qelora::stripchart {
namespace {

/// A program may publish its drive 4 s ahead, and write its last seconds anew.
constexpr double kOtherClockS = 5;
/// Channels of one computer come to be seen within it.
constexpr double kSameClockS = 2;
/// What is late by the same for so long is not held up.
constexpr double kSteadyS = 30;
/// A clock that merely strays is let stray, so that no sample is passed over. None does so faster.
constexpr double kMostDrift = 1e-3;

}  // namespace

void ChannelClocks::Follow(std::int32_t channel, double newest_s, double server_s) {
  Clock& clock = clocks_[channel];
  const double lead_s = newest_s - server_s;
  const double early_s = lead_s - clock.ahead_s - clock.strayed_s;
  const double most_drift_s = kMostDrift * std::max(server_s - clock.server_s, 0.0);
  clock.strayed_s += std::clamp(early_s, -most_drift_s, most_drift_s);
  clock.server_s = server_s;

  // Programs whose results come late go by the server's clock.
  const bool is_late = early_s < (clock.ahead_s == 0 ? -Recorder::kLongestLagS : -kOtherClockS);
  if (!is_late || std::abs(lead_s - clock.late_lead_s) > kSameClockS) {
    clock.late_lead_s = lead_s;
    clock.late_since_s = server_s;
  }
  const bool is_behind = is_late && server_s >= clock.late_since_s + kSteadyS;
  const bool was_set_back = newest_s < std::exchange(clock.newest_s, newest_s) && early_s < -kOtherClockS;
  // Samples may come late, but never early.
  if (early_s <= kOtherClockS && !was_set_back && !is_behind) return;

  const double ahead_s = is_behind || lead_s > kOtherClockS ? std::round(lead_s) : 0;
  const auto is_same = [&](const auto& other) { return std::abs(other.second.ahead_s - ahead_s) <= kSameClockS; };
  const auto same = std::ranges::find_if(clocks_, is_same);
  clock.ahead_s = same != clocks_.end() ? same->second.ahead_s : ahead_s;
  clock.strayed_s = 0;
}

double ChannelClocks::AheadOf(std::int32_t channel) const {
  const auto clock = clocks_.find(channel);
  return clock != clocks_.end() ? clock->second.ahead_s : 0;
}

double ChannelClocks::LossOf(std::int32_t channel) const {
  const auto clock = clocks_.find(channel);
  return clock != clocks_.end() ? std::max(-clock->second.strayed_s, 0.0) : 0;
}

}  // namespace qelora::stripchart
