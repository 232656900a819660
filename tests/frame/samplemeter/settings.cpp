#include "samplemeter/settings.h"

namespace qelora::samplemeter {

void Validate(Settings& settings, const frame::ChannelList& channels) {
  channels.Resolve(settings.channel, settings.channel_id);
  frame::Limit(settings.averaging, Averaging::kFast, Averaging::kSlow);
}

}  // namespace qelora::samplemeter
