#include "generators/common/shocks/engine/signals.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/arithmetic.h"
#include "dsp/fft.h"
#include "dsp/statistics.h"
#include "generators/common/control/motion.h"

namespace qelora::shaker {

float PeakMagnitude(std::span<const float> samples) {
  return static_cast<float>(dsp::MinMax(samples).Peak());
}

void SubtractOffset(std::span<float> samples, double offset) {
  for (float& sample : samples) sample -= static_cast<float>(offset);
}

void ClipTo(std::span<float> samples, float limit) {
  for (float& sample : samples) sample = std::clamp(sample, -limit, limit);
}

std::vector<float> RandomPhaseNoise(std::size_t length, std::span<const float> amplitudes, double rms,
                                    dsp::RandomIntegers& random) {
  constexpr float kPhaseStep = 2 * std::numbers::pi_v<float> / (dsp::RandomIntegers::kMax + 1);
  dsp::RealFft fft(length);
  for (std::size_t bin = 1; bin < std::min(amplitudes.size(), length / 2); ++bin) {
    if (amplitudes[bin] > 0)
      fft.Bins()[bin] = std::polar(amplitudes[bin], kPhaseStep * static_cast<float>(random.Next()));
  }
  const std::span<float> noise = fft.Inverse();
  const double found_rms = std::sqrt(dsp::SumOfSquares(noise) / static_cast<double>(length));
  if (found_rms > 0) dsp::Scale(noise, static_cast<float>(rms / found_rms));
  return {noise.begin(), noise.end()};
}

PeakMotion ComputeVelocityDisplacement(std::span<const float> record, double rate_hz, const QString& unit) {
  DoubleIntegrator integrator;
  integrator.Integrate(record, 0, GravitiesPerUnit(unit), rate_hz);
  return {static_cast<float>(dsp::MinMax(integrator.VelocityMmS()).Peak()),
          static_cast<float>(dsp::MinMax(integrator.DisplacementMm()).Peak())};
}

}  // namespace qelora::shaker
