#include "analysis/bands/analyser/band_chart.h"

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

BandChart::BandChart() {
  SetAltCoords(static_cast<int>(glchart::XMode::kExplicit));
}

void BandChart::SetBands(const std::vector<float>& coordinates_hz, double rate_hz) {
  // The bands share the axis evenly, so its first fifth is the slowest decade: below 1 Hz at the usual rates.
  constexpr double kLowestRateShownWholeHz = 100'000;
  const double end = rate_hz / 2;
  SetSpectrumAxis(
      static_cast<int>(coordinates_hz.size()) - 1,
      {.end_hz = end, .view_start_hz = rate_hz < kLowestRateShownWholeHz ? end / kDecades : 0, .view_span_hz = end});
  AltC(coordinates_hz);
}

void BandChart::SetLevels(const frame::ChannelInfo& channel, YScale y_scale, Integration integration) {
  SetMakeUpor(integration == Integration::kNone);
  SetLevelAxis(BandLevelAxis(channel, y_scale));
}

}  // namespace qelora::analysis
