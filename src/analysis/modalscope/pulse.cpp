#include "analysis/modalscope/pulse.h"

#include <algorithm>
#include <vector>

#include "dsp/statistics.h"

namespace qelora::modalscope {
namespace {

/// The nearest samples below a level on both sides of the peak.
struct Crossings {
  std::size_t left;
  std::size_t right;
};

/// To the left only as far as the first quarter. A side that has none stays at the peak.
Crossings FindCrossings(std::span<const float> x, std::size_t peak, double level) {
  Crossings found{peak, peak};
  for (std::size_t i = peak + 1; i-- > x.size() / 4;) {
    if (x[i] >= level) continue;
    found.left = i;
    break;
  }
  const auto right = std::find_if(x.begin() + peak, x.end(), [level](float value) { return value < level; });
  if (right != x.end()) found.right = right - x.begin();
  return found;
}

void Integrate(std::span<const float> pulse, const PulseChannel& channel, PulseParameters& result) {
  double sum = 0, sum_of_sums = 0, sum_of_products = 0;
  for (const float value : pulse) {
    sum += value;
    sum_of_sums += sum;
    sum_of_products += sum * value;
  }
  result.integral = sum / channel.rate_hz;
  result.double_integral = sum_of_sums / channel.rate_hz / channel.rate_hz;
  result.fs = sum_of_products / channel.full_rate_hz;
}

}  // namespace

PulseParameters ComputePulseParameters(std::span<const float> capture, double noise_mean, const PulseChannel& channel) {
  constexpr double kNoiseOfDeadChannel = 0.01;
  PulseParameters result;
  result.noise = dsp::StandardDeviation(capture.first(capture.size() / 2 - 1));
  if (result.noise == 0) result.noise = channel.min_level + kNoiseOfDeadChannel;

  std::vector<float> x(capture.size());
  std::ranges::transform(capture, x.begin(), [=](float sample) { return static_cast<float>(sample - noise_mean); });
  const dsp::Extremum highest = dsp::Maximum(x);
  const std::size_t peak = highest.value > 0 ? highest.index : 0;
  result.amplitude = std::max(highest.value, 0.0f);
  for (std::size_t i = x.size() / 4; i <= peak; ++i) result.dip = std::min<double>(result.dip, x[i]);

  const double sample_ms = 1000 / channel.rate_hz;
  const auto crossings_at = [&](double share) {
    return result.amplitude > 0 ? FindCrossings(x, peak, share * result.amplitude) : Crossings{peak, peak};
  };
  const auto width_ms = [&](double share) {
    const auto [left, right] = crossings_at(share);
    return (right - left) * sample_ms;
  };
  result.width50_ms = width_ms(0.5);
  result.width10_ms = width_ms(0.1);
  result.width0_ms = width_ms(0.001);

  const auto [left, right] = crossings_at(0.03);
  result.rise_ms = (peak - left) * sample_ms;
  result.fall_ms = (right - peak) * sample_ms;
  const std::size_t count = std::min(std::max<std::size_t>(right - left, 2), x.size() - left);
  Integrate(std::span(x).subspan(left, count), channel, result);
  return result;
}

}  // namespace qelora::modalscope
