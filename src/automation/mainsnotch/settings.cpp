#include "automation/mainsnotch/settings.h"

#include <algorithm>

#include "frame/block_reader.h"

namespace qelora::mainsnotch {

std::vector<int> CleanableChannels(const frame::ChannelList& channels) {
  std::vector<int> cleanable;
  for (int channel = 0; channel < channels.Count(); ++channel) {
    if (!channels[channel].own && channels[channel].rate_hz >= 2 * kNominalHz) cleanable.push_back(channel);
  }
  return cleanable;
}

void Validate(Settings& settings, const frame::ChannelList& channels) {
  constexpr double kBlockSeconds = 5;
  constexpr double kLongestBlock = server::kRingSizes[0] / 2;
  frame::Limit(settings.frequency_length, 0, kFrequencySteps.size() - 1);
  frame::Limit(settings.averaging_length, 0, kAveragingSeconds.size() - 1);

  const std::vector<int> cleanable = CleanableChannels(channels);
  if (cleanable.empty() || channels[settings.channel].own) return;
  if (!std::ranges::binary_search(cleanable, settings.channel)) {
    settings.channel = cleanable.front();
    settings.channel_id = channels[settings.channel].id;
  }
  settings.block_size = static_cast<int>(std::min(channels[settings.channel].rate_hz * kBlockSeconds, kLongestBlock));
}

}  // namespace qelora::mainsnotch
