#include "generators/common/control/port.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "dsp/statistics.h"

namespace qelora::shaker {
namespace {

/// A correction of the converter's zero or gain may move its last step.
constexpr double kEdgeShare = 0.99;
/// So few clipped samples leave a level as it is.
constexpr double kHarmlessShare = 0.01;
constexpr std::size_t kNewestSamples = 256;

}  // namespace

ReadResult Port::Read(ChannelId channel, double end_s, std::span<float> samples) {
  if (!Fetch(channel, end_s, samples)) return ReadResult::kRefused;
  if (dsp::HasNan(samples)) return ReadResult::kGap;
  const double clipped = ClippedShare(channel, samples);
  if (clipped == 0) return ReadResult::kWhole;
  return clipped > kHarmlessShare ? ReadResult::kClipped : ReadResult::kPeaksCut;
}

ReadResult Port::Probe(ChannelId channel, double end_s) {
  std::array<float, kNewestSamples> newest;
  if (!Fetch(channel, end_s, newest)) return ReadResult::kRefused;
  if (dsp::HasNan(newest)) return ReadResult::kGap;
  return ClippedShare(channel, newest) == 1 ? ReadResult::kClipped : ReadResult::kWhole;
}

double Port::ClippedShare(ChannelId channel, std::span<const float> samples) {
  const MeasuringRange range = Range(channel);
  const double middle = std::midpoint(range.low, range.high);
  const double reach = kEdgeShare * (range.high - middle);
  const auto is_clipped = [&](float sample) { return std::abs(sample - middle) >= reach; };
  const dsp::Extremes<float> extremes = dsp::MinMax(samples);
  if (!(reach > 0) || (!is_clipped(extremes.min) && !is_clipped(extremes.max))) return 0;
  return static_cast<double>(std::ranges::count_if(samples, is_clipped)) / static_cast<double>(samples.size());
}

}  // namespace qelora::shaker
