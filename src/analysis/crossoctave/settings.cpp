#include "analysis/crossoctave/settings.h"

#include "analysis/common/validation.h"
#include "platform/text.h"

namespace qelora::crossoctave {

void Validate(Settings& settings) {
  using namespace analysis;
  using frame::Limit;

  LimitChoice(settings.integration);
  LimitChoice(settings.averaging);
  LimitChoice(settings.y_scale);
  Limit(settings.fraction, BandFraction::kOctave, BandFraction::kTwentyFourth);
  Limit(settings.level_kind, LevelKind::kRms, LevelKind::kPeak);
  Limit(settings.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  platform::TerminateField(settings.comment);
}

}  // namespace qelora::crossoctave
