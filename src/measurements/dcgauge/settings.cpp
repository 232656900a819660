#include "measurements/dcgauge/settings.h"

#include "frame/multi_reader.h"

namespace qelora::dcgauge {

bool IsSlow(const frame::ChannelInfo& channel) {
  return channel.rate_hz > 0 && channel.rate_hz < frame::CThreadDataportmulti::kSlowBelowHz;
}

void LimitAveraging(Settings& settings, const frame::ChannelInfo& channel) {
  frame::Limit(settings.averaging, IsSlow(channel) ? Averaging::kSlow : Averaging::kFast, Averaging::kVerySlow);
}

}  // namespace qelora::dcgauge
