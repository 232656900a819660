#include "analysis/narrowspec/settings.h"

#include <bit>
#include <utility>

#include "analysis/common/curve_holder.h"
#include "platform/text.h"

namespace qelora::narrowspec {
namespace {

using analysis::Transform;
using frame::Limit;

constexpr int kShortestPassThrough = 10;
constexpr int kLongestPassThrough = 524'288;

void FitLength(Settings& settings) {
  constexpr int kDiscretePadding = 8;
  settings.length = settings.LengthRules().Fit(settings.length);
  settings.padded_length = static_cast<int>(std::bit_floor(static_cast<unsigned>(settings.length))) *
                           (settings.transform == Transform::kFast ? 1 : kDiscretePadding);
}

}  // namespace

void Validate(Settings& settings, const frame::ChannelList& channels) {
  channels.Resolve(settings.channel, settings.channel_id);
  Limit(settings.decade, 0, analysis::kDecades - 1);
  Limit(settings.integration, analysis::Integration::kSecondDerivative, analysis::Integration::kDoubleIntegral);
  Limit(settings.averaging, analysis::Averaging::kLinear, analysis::Averaging::kExponential);
  Limit(settings.y_scale, analysis::YScale::kLinear, analysis::YScale::kDecibel);
  Limit(settings.transform, Transform::kFast, Transform::kDiscrete);
  Limit(settings.representation, Representation::kAmplitudeDensity, Representation::kPeak);
  if (settings.window < dsp::WindowKind::kRectangular || settings.window > dsp::WindowKind::kKaiser) {
    settings.window = dsp::WindowKind::kRectangular;
  }
  Limit(settings.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  Limit(settings.interval_s, analysis::kShortestIntervalSeconds, analysis::kLongestIntervalSeconds);
  Limit(settings.pass_through_length, kShortestPassThrough, kLongestPassThrough);
  FitLength(settings);

  for (std::int32_t* on :
       {&settings.spectrogram, &settings.colour_view, &settings.frequency_section, &settings.time_section,
        &settings.spectrogram_3d, &settings.cepstrum, &settings.pass_through, &settings.maximum_curve,
        &settings.norm_curve, &settings.average_curve, &settings.median_filter}) {
    *on = *on != 0;
  }
  platform::TerminateField(settings.comment);
  platform::TerminateField(settings.norm_path);
}

bool RestoreBand(Settings& settings, const Settings& previous) {
  const int wanted_length = settings.length;
  const dsp::WindowKind wanted_window = std::exchange(settings.window, previous.window);
  settings.length = previous.length;
  if (!std::has_single_bit(static_cast<unsigned>(previous.length))) settings.transform = Transform::kDiscrete;
  FitLength(settings);  // The ring of another range may still cut it.
  return settings.length != wanted_length || settings.window != wanted_window;
}

}  // namespace qelora::narrowspec
