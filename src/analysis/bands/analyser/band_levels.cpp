#include "analysis/bands/analyser/band_levels.h"

#include <cmath>

namespace qelora::analysis {

LevelAxis BandLevelAxis(const frame::ChannelInfo& channel, YScale y_scale) {
  constexpr double kUsualFullScale = 100'000;
  constexpr double kBelowSmallestStepDb = 20;
  const double full_scale = channel.max_level > 0 ? channel.max_level : kUsualFullScale;
  if (y_scale == YScale::kLinear) return LevelAxis::Linear(full_scale);

  const double reference = channel.reference > 0 ? channel.reference : 1;
  const double smallest_step = channel.min_level > 0 ? channel.min_level : 1;
  return LevelAxis::Decibels(20 * std::log10(smallest_step / reference) - kBelowSmallestStepDb,
                             20 * std::log10(full_scale / reference));
}

std::optional<float> BandLevelFloor(const frame::ChannelInfo& channel, YScale y_scale, Integration integration) {
  if (integration != Integration::kNone) return std::nullopt;
  return static_cast<float>(BandLevelAxis(channel, y_scale).bottom);
}

}  // namespace qelora::analysis
