#include "measurements/dcgauge/settings.h"

#include "frame/multi_reader.h"

namespace qelora::dcgauge {

bool IsSlow(const frame::ChannelInfo& channel) {
  return channel.rate_hz > 0 && channel.rate_hz < frame::CThreadDataportmulti::kSlowBelowHz;
}

void LimitAveraging(Settings& settings, const frame::ChannelInfo& channel) {
  frame::Limit(settings.averaging, IsSlow(channel) ? Averaging::kSlow : Averaging::kFast, Averaging::kVerySlow);
}

void Validate(Settings& settings, const Settings& in_use, const frame::ChannelList& channels) {
  const bool is_named = settings.channel_id != in_use.channel_id && settings.channel_id != frame::kUnknownChannelId;
  if (is_named && channels[settings.channel].id != settings.channel_id) {
    settings.channel = channels.Find(settings.channel_id).value_or(settings.channel);
  }
  const frame::ChannelInfo& channel = channels[settings.channel];
  if (!is_named) settings.channel_id = channel.id;
  LimitAveraging(settings, channel);
}

}  // namespace qelora::dcgauge
