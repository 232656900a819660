#include "analysis/common/block_transform.h"

#include <cmath>
#include <numbers>

#include "dsp/arithmetic.h"
#include "dsp/power.h"
#include "dsp/statistics.h"

namespace qelora::analysis {

namespace {

/// The factor by which integrating or differentiating changes the power at a frequency above zero: ω^±2 or ω^±4.
double PowerWeight(Integration integration, double frequency_hz) {
  return std::pow(2 * std::numbers::pi * frequency_hz, 2 * Derivatives(integration));
}

}  // namespace

std::vector<double> LineFrequencies(int length, double rate_hz) {
  std::vector<double> frequencies_hz(length / 2);
  for (int line = 0; line < length / 2; ++line) frequencies_hz[line] = line * (rate_hz / length);
  return frequencies_hz;
}

bool ScaledPower(std::span<const std::complex<float>> bins, std::span<const float> gains, std::span<float> power) {
  dsp::Power(bins, power);
  dsp::Multiply(power, gains);
  return std::isfinite(dsp::Sum(power));
}

BlockTransform::BlockTransform(dsp::WindowKind window, int length, double rate_hz)
    : window_(window, length), fft_(length), bin_width_hz_(rate_hz / length) {}

std::span<const std::complex<float>> BlockTransform::Transform(std::span<const float> block) {
  window_.Apply(block, fft_.Samples(), static_cast<float>(dsp::Mean(block)));
  return fft_.Forward().first(Bins());
}

std::vector<float> BlockTransform::PowerGains(Integration integration, double scale) const {
  // Half of a tone's power lies at the negative frequency.
  const double weight_sum = window_.Mean() * fft_.Length();
  const double plain = scale * 2 / (weight_sum * weight_sum);
  std::vector<float> gains(Bins(), static_cast<float>(plain));
  for (int bin = 1; bin < Bins(); ++bin) {
    gains[bin] = static_cast<float>(plain * PowerWeight(integration, bin * bin_width_hz_));
  }
  return gains;
}

}  // namespace qelora::analysis
