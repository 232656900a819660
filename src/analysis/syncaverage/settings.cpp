#include "analysis/syncaverage/settings.h"

#include <algorithm>
#include <cmath>

#include "analysis/common/validation.h"
#include "frame/aligned_read.h"
#include "platform/text.h"

namespace qelora::syncaverage {

void Validate(Settings& s) {
  using frame::Limit;
  constexpr int kMostWheelTeeth = 1000;
  constexpr int kLastSubharmonic = 3;
  constexpr float kLargestLevel = 1e30f;

  analysis::LimitSwitches({&s.rising_edge, &s.decibels, &s.spectrum, &s.spectrogram, &s.spectrogram_3d, &s.polar,
                           &s.wheel, &s.sections, &s.speed_graph, &s.ratio_is_typed});
  analysis::LimitChoice(s.integration);
  Limit(s.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  Limit(s.decade, 0, server::kDecades - 1);
  Limit(s.typed_ratio, s.ratio_is_typed ? kSmallestRatio : 0, kLargestRatio);
  for (std::int32_t& teeth : s.gear_teeth) Limit(teeth, 1, kMostGearTeeth);

  Limit(s.orders, 1, kMostOrders);
  Limit(s.subharmonic, 0, kLastSubharmonic);
  Limit(s.wheel_teeth, 1, kMostWheelTeeth);
  Limit(s.curves, 1, kMostCurves);
  Limit(s.section_points, kFewestSectionPoints, kMostSectionPoints);
  s.section_points = std::trunc(s.section_points);
  for (std::int32_t& order : s.curve_orders) Limit(order, 0, kMostOrders);

  platform::TerminateField(s.comment);
  platform::TerminateField(s.result_name);
  Limit(s.x_start, 0, kPeriodDegrees);
  Limit(s.x_span, 0, kPeriodDegrees);
  Limit(s.y_start, -kLargestLevel, kLargestLevel);
  Limit(s.y_span, 0, kLargestLevel);
}

GearRatio RatioOf(const GearTeeth& z) {
  return {static_cast<double>(z[0] * z[1] * z[2]), static_cast<double>(z[3] * z[4] * z[5])};
}

AccumulationPlan AccumulationFor(const Settings& s) {
  return {.edge = s.rising_edge ? dsp::Edge::kRising : dsp::Edge::kFalling,
          .ratio = s.ratio_is_typed ? GearRatio{s.typed_ratio, 1} : RatioOf(s.gear_teeth),
          .averaging_s = s.averaging_s,
          .integration = s.integration,
          .orders = s.orders + 1};
}

frame::ReadPlan ReadingFor(const Settings& s, float signal_rate_hz, float reference_rate_hz) {
  constexpr double kBlockSeconds = 10;
  constexpr double kShortestBlock = 10;
  constexpr double kLongestBlock = 500'000;
  // The reader would use nearly all of a faster reference's ring. Half of it is room for being late.
  const double reference_s = reference_rate_hz != signal_rate_hz
                                 ? frame::AlignedRingSeconds(reference_rate_hz, signal_rate_hz, s.decade) / 2
                                 : kBlockSeconds;
  const double samples = std::min(kBlockSeconds, reference_s) * analysis::DecadeRate(signal_rate_hz, s.decade);
  return {.channels = {s.channels[kSignal], s.channels[kReference]},
          .length = static_cast<int>(std::clamp(samples, kShortestBlock, kLongestBlock)),
          .decade = s.decade,
          .start = frame::StartRule::kPastSecond,
          .pad_start = true};
}

}  // namespace qelora::syncaverage
