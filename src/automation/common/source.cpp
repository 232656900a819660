#include "automation/common/source.h"

#include <algorithm>

namespace qelora::automation {

bool Source::Follow(dataport::CDataportCtrl& port) {
  dataport::ChannelCursor cursor(port, channel, ref);
  if (!cursor.Follow()) return false;
  channel = cursor.index();
  ref = *cursor.ref();
  return rate_hz > 0 && cursor.RateHz() == rate_hz;
}

bool Source::HasReached(dataport::CDataportCtrl& port, double time_s) const {
  return dataport::ChannelCursor(port, channel, ref).HasReached(dataport::SampleAtTime(time_s, rate_hz));
}

int Source::Count(const BlockClock& clock) const {
  return static_cast<int>(std::clamp<std::int64_t>(clock.Count(rate_hz), 0, server::kRingSizes[0] / 2));
}

Reading Source::Read(dataport::CDataportCtrl& port, double end_s, int count, std::vector<float>& samples) const {
  samples.resize(count);
  const std::int64_t end = dataport::SampleAtTime(end_s, rate_hz);
  const int result = dataport::ChannelCursor(port, channel, ref).Read(0, end, samples);
  if (result == dataport::ReadCode::kNotWrittenYet) return Reading::kNotYet;
  return result < 0 ? Reading::kRefused : Reading::kRead;
}

}  // namespace qelora::automation
