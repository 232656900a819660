#include "frame/alignment.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qelora::frame {

double Alignment::Since(dataport::CDataportCtrl& port, std::span<const int> channels) {
  if (channels.size() < 2) return kAlways;
  // The fine corrections of a clock stay below these. On a slow channel each is a whole sample.
  constexpr double kLargestSlipS = 0.001;
  constexpr double kLargestSlipSamples = 1.5;
  const std::vector<Origin> before = std::exchange(origins_, {});
  double now_s = 0;
  double slip_s = kLargestSlipS;
  for (const int channel : channels) {
    origins_.push_back({port.ChannelId(channel), port.OriginTime(channel) - port.OriginTime(channels.front())});
    now_s = std::max(now_s, port.CurrentTime(channel));
    slip_s = std::max(slip_s, kLargestSlipSamples / port.Frequency(channel));
  }
  const auto is_same = [](const Origin& a, const Origin& b) { return a.channel_id == b.channel_id; };
  const auto stays = [slip_s](const Origin& a, const Origin& b) { return std::abs(a.lag_s - b.lag_s) < slip_s; };
  // Time itself may have begun anew.
  if (!std::ranges::equal(origins_, before, is_same) || since_s_ > now_s)
    since_s_ = kAlways;
  else if (!std::ranges::equal(origins_, before, stays))
    since_s_ = now_s;
  return since_s_;
}

}  // namespace qelora::frame
