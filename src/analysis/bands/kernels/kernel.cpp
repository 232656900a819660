#include "analysis/bands/kernels/kernel.h"

#include <cmath>
#include <numbers>
#include <numeric>

namespace qelora::analysis {
namespace {

constexpr double kTurn = 2 * std::numbers::pi;
/// The noise bandwidth of a Hann window, in units of rate / length.
constexpr double kHannBandwidth = 1.5;

void Normalise(std::vector<float>& kernel, double window_sum) {
  const double mean = std::accumulate(kernel.begin(), kernel.end(), 0.0) / std::ssize(kernel);
  for (float& coefficient : kernel) coefficient = static_cast<float>((coefficient - mean) * 2 / window_sum);
}

}  // namespace

double OctaveRatio(double octaves) {
  return std::pow(10, 0.3 * octaves);
}

int BandKernelLength(double centre_hz, int bands_per_octave) {
  const double half_band = 0.5 / bands_per_octave;
  const double width_hz = centre_hz * (OctaveRatio(half_band) - OctaveRatio(-half_band));
  return static_cast<int>(kHannBandwidth * kKernelRateHz / width_hz);
}

KernelPair BuildBandKernel(double frequency_hz, int length) {
  KernelPair pair;
  double window_sum = 0;
  for (int i = 0; i < length; ++i) {
    const double window = 0.5 * (1 - std::cos(kTurn * (i + 1) / (length + 1)));
    const double phase = kTurn * frequency_hz / kKernelRateHz * i;
    pair.in_phase.push_back(static_cast<float>(window * std::cos(phase)));
    pair.quadrature.push_back(static_cast<float>(window * std::sin(phase)));
    window_sum += window;
  }
  Normalise(pair.in_phase, window_sum);
  Normalise(pair.quadrature, window_sum);
  return pair;
}

}  // namespace qelora::analysis
