#include "automation/chanmath/settings.h"

#include <cmath>

namespace qelora::chanmath {

void Validate(Settings& settings, const frame::ChannelList& channels) {
  // Files of earlier versions hold the identity of channel 0 for both.
  if (settings.id_a == settings.id_b && settings.channel_a != settings.channel_b) {
    settings.id_a = settings.id_b = frame::kUnknownChannelId;
  }
  channels.Resolve(settings.channel_a, settings.id_a);
  channels.Resolve(settings.channel_b, settings.id_b);
  frame::Limit(settings.operation, Operation::kAdd, Operation::kGeometricMean);
  if (!std::isfinite(settings.formula().multiplier)) settings.multiplier = 1;
  if (!std::isfinite(settings.formula().offset)) settings.offset = 0;
}

}  // namespace qelora::chanmath
