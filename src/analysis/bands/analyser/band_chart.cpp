#include "analysis/bands/analyser/band_chart.h"

#include "analysis/bands/analyser/band_levels.h"

namespace qelora::analysis {

BandChart::BandChart() {
  SetAltCoords(static_cast<int>(glchart::XMode::kExplicit));
}

void BandChart::SetBands(const std::vector<float>& coordinates_hz, double rate_hz) {
  // The bands share the axis evenly, so its first fifth is the slowest decade: below 1 Hz at the usual rates.
  constexpr double kLowestRateShownWholeHz = 100'000;
  const double end = rate_hz / 2;
  SetSpectrumAxis(
      static_cast<int>(coordinates_hz.size()) - 1,
      {.end_hz = end, .view_start_hz = rate_hz < kLowestRateShownWholeHz ? end / kDecades : 0, .view_span_hz = end},
      coordinates_hz);
}

void BandChart::SetLevels(const frame::ChannelInfo& channel, YScale y_scale, Integration integration) {
  SetMakeUpor(integration == Integration::kNone);
  SetLevelAxis(BandLevelAxis(channel, y_scale));
}

void BandChart::FitDerivedLevels() {
  if (!MakeUpor() && ShowsUsualLevels()) AutoScaleY();
}

}  // namespace qelora::analysis
