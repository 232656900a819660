#include "generators/common/control/drive_signals.h"

#include <algorithm>
#include <numbers>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"

namespace qelora::shaker {

float PeakMagnitude(std::span<const float> samples) {
  return static_cast<float>(dsp::MinMax(samples).Peak());
}

void ClipTo(std::span<float> samples, float limit) {
  for (float& sample : samples) sample = std::clamp(sample, -limit, limit);
}

std::span<float> RandomPhaseNoise(dsp::RealFft& fft, std::span<const float> amplitudes, std::size_t bins_per_line,
                                  double rms, dsp::RandomIntegers& random) {
  constexpr float kPhaseStep = 2 * std::numbers::pi_v<float> / (dsp::RandomIntegers::kMax + 1);
  const std::span bins = fft.Bins();
  std::ranges::fill(bins, 0);
  for (std::size_t bin = 1; bin < std::min(amplitudes.size() * bins_per_line, fft.Length() / 2); ++bin) {
    const float amplitude = amplitudes[bin / bins_per_line];
    if (amplitude > 0) bins[bin] = std::polar(amplitude, kPhaseStep * static_cast<float>(random.Next()));
  }
  const std::span<float> noise = fft.Inverse();
  if (const double found = dsp::StandardDeviation(noise); found > 0) dsp::Scale(noise, static_cast<float>(rms / found));
  return noise;
}

}  // namespace qelora::shaker
