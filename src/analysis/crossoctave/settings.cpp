#include "analysis/crossoctave/settings.h"

#include "analysis/common/channel_pair.h"
#include "platform/text.h"

namespace qelora::crossoctave {

void Validate(Settings& settings, const Settings& in_use, const frame::ChannelList& channels) {
  using namespace analysis;
  using frame::Limit;

  ResolveChannelPair(settings, in_use, channels);
  Limit(settings.integration, Integration::kSecondDerivative, Integration::kDoubleIntegral);
  Limit(settings.averaging, Averaging::kLinear, Averaging::kExponential);
  Limit(settings.y_scale, YScale::kLinear, YScale::kDecibel);
  Limit(settings.fraction, BandFraction::kOctave, BandFraction::kTwentyFourth);
  Limit(settings.level_kind, LevelKind::kRms, LevelKind::kPeak);
  Limit(settings.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  platform::TerminateField(settings.comment);
}

}  // namespace qelora::crossoctave
