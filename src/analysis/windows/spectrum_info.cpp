#include "analysis/windows/spectrum_info.h"

#include <algorithm>
#include <cmath>

namespace qelora::analysis {

int SpectrumInfo::Points() const {
  return HasBands() ? static_cast<int>(band_centres_hz.size()) : std::max(lines, 1);
}

double SpectrumInfo::FrequencyOf(int point) const {
  point = std::clamp(point, 0, Points() - 1);
  return HasBands() ? band_centres_hz[point] : point * LineStepHz();
}

double SpectrumInfo::BandwidthOf(int point) const {
  if (!HasBands()) return LineStepHz() * noise_bandwidth;
  if (point > 0) return FrequencyOf(point) - FrequencyOf(point - 1);
  // The band below the first would lie as much lower as the second lies higher.
  return FrequencyOf(0) * (1 - FrequencyOf(0) / FrequencyOf(1));
}

int SpectrumInfo::PointAt(double frequency_hz) const {
  const int last = Points() - 1;
  if (!HasBands()) {
    const double line = std::round(frequency_hz / LineStepHz());
    return line > 0 ? static_cast<int>(std::min<double>(line, last)) : 0;
  }
  constexpr double kTolerance = 1.01;  // Lets a nominal frequency find its band.
  const auto band = std::ranges::find_if(band_centres_hz, [&](float hz) { return hz * kTolerance >= frequency_hz; });
  return std::min(static_cast<int>(band - band_centres_hz.begin()), last);
}

double SpectrumInfo::WholeRowsIn(double duration_s) const {
  constexpr double kSlack = 1 + 1e-7;  // 3 s are 30 steps of 0.1 s, even of one that was stored as a float.
  return std::floor(duration_s / row_step_s * kSlack);
}

bool SpectrumInfo::Continues(const SpectrumInfo& earlier) const {
  SpectrumInfo renamed = earlier;
  renamed.title = title;
  renamed.channel_title = channel_title;
  renamed.comment = comment;
  return renamed == *this;
}

}  // namespace qelora::analysis
