#include "automation/chanmath/settings.h"

#include <cmath>

namespace qelora::chanmath {

void Validate(Settings& settings, const frame::ChannelList& channels) {
  // Files of earlier versions hold the identity of channel 0 for both, so equal ones tell nothing. When both are one
  // channel, B has no identity and goes with A.
  if (settings.id_a == settings.id_b) settings.id_a = settings.id_b = frame::kUnknownChannelId;
  const bool is_one_channel = settings.id_b == frame::kUnknownChannelId && settings.channel_b == settings.channel_a;
  channels.Resolve(settings.channel_a, settings.id_a);
  if (is_one_channel) settings.channel_b = settings.channel_a;
  channels.Resolve(settings.channel_b, settings.id_b);
  if (settings.id_b == settings.id_a) settings.id_b = frame::kUnknownChannelId;
  frame::Limit(settings.operation, Operation::kAdd, Operation::kGeometricMean);
  if (!std::isfinite(settings.formula().multiplier)) settings.multiplier = 1;
  if (!std::isfinite(settings.formula().offset)) settings.offset = 0;
}

}  // namespace qelora::chanmath
