#include "analysis/crossoctave/settings.h"

#include "analysis/common/validation.h"
#include "platform/text.h"

namespace qelora::crossoctave {

void Validate(Settings& settings, const Settings& in_use, const frame::ChannelList& channels) {
  using namespace analysis;
  using frame::Limit;

  ResolveChannelPair(settings, in_use, channels);
  LimitChoice(settings.integration);
  LimitChoice(settings.averaging);
  LimitChoice(settings.y_scale);
  Limit(settings.fraction, BandFraction::kOctave, BandFraction::kTwentyFourth);
  Limit(settings.level_kind, LevelKind::kRms, LevelKind::kPeak);
  Limit(settings.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  platform::TerminateField(settings.comment);
}

}  // namespace qelora::crossoctave
