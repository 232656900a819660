#include "analysis/narrowspec/settings.h"

#include <bit>
#include <utility>

#include "analysis/common/curve_holder.h"
#include "analysis/common/validation.h"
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

void Validate(Settings& settings) {
  Limit(settings.decade, 0, analysis::kDecades - 1);
  analysis::LimitChoice(settings.integration);
  analysis::LimitChoice(settings.averaging);
  analysis::LimitChoice(settings.y_scale);
  analysis::LimitChoice(settings.transform);
  Limit(settings.representation, Representation::kAmplitudeDensity, Representation::kPeak);
  analysis::LimitChoice(settings.window);
  Limit(settings.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  Limit(settings.interval_s, analysis::kShortestIntervalSeconds, analysis::kLongestIntervalSeconds);
  Limit(settings.pass_through_length, kShortestPassThrough, kLongestPassThrough);
  FitLength(settings);

  analysis::LimitSwitches({&settings.spectrogram, &settings.colour_view, &settings.frequency_section,
                           &settings.time_section, &settings.spectrogram_3d, &settings.cepstrum, &settings.pass_through,
                           &settings.maximum_curve, &settings.norm_curve, &settings.average_curve,
                           &settings.median_filter});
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
