#include "analysis/octavespec/settings.h"

#include "analysis/common/validation.h"
#include "platform/text.h"

namespace qelora::octavespec {

void Validate(Settings& settings) {
  using namespace analysis;
  using frame::Limit;
  constexpr int kShortestPassThrough = 10;
  constexpr int kLongestPassThrough = 55'000;

  Limit(settings.fraction, BandFraction::kOctave, BandFraction::kTwentyFourth);
  LimitChoice(settings.integration);
  LimitChoice(settings.averaging);
  Limit(settings.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  LimitChoice(settings.y_scale);
  Limit(settings.weighting, Weighting::kLinear, Weighting::kD);
  Limit(settings.representation, Representation::kRms, Representation::kPeak);
  Limit(settings.interval_s, kShortestIntervalSeconds, kLongestIntervalSeconds);
  Limit(settings.pass_through_length, kShortestPassThrough, kLongestPassThrough);
  LimitSwitches({&settings.integral_levels, &settings.spectrogram, &settings.colour_view, &settings.frequency_section,
                 &settings.time_section, &settings.spectrogram_3d, &settings.pass_through, &settings.maximum_curve,
                 &settings.minimum_curve, &settings.norm_curve, &settings.average_curve});
  platform::TerminateField(settings.comment);
  platform::TerminateField(settings.norm_path);
}

}  // namespace qelora::octavespec
