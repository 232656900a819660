#include "automation/common/source.h"

#include <algorithm>

namespace qelora::automation {

bool Source::Follow(const dataport::CDataportCtrl& port) {
  if (port.ChannelId(channel) != id) {
    const std::optional<int> moved = port.FindChannelById(id);
    if (!moved) return false;
    channel = *moved;
  }
  return rate_hz > 0 && port.Frequency(channel) == rate_hz;
}

bool Source::HasReached(dataport::CDataportCtrl& port, double time_s) const {
  return port.CurrentSample(channel) >= dataport::SampleAtTime(time_s, rate_hz);
}

int Source::Count(const BlockClock& clock) const {
  const std::int64_t count = clock.Count(rate_hz / static_cast<float>(server::kDecadeFactors[decade]));
  return static_cast<int>(std::clamp<std::int64_t>(count, 0, server::kRingSizes[decade] / 2));
}

Reading Source::Read(dataport::CDataportCtrl& port, double end_s, int count, std::vector<float>& samples) const {
  using dataport::ReadCode;
  samples.resize(count);
  const int result = port.GetData(channel, decade, end_s, samples);
  // A publisher that writes over its last samples takes its channel's time back for a moment.
  if (result == ReadCode::kNotWrittenYet || port.ChannelId(channel) != id) return Reading::kNotYet;
  return result < 0 ? Reading::kRefused : Reading::kRead;
}

}  // namespace qelora::automation
