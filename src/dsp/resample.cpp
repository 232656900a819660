#include "dsp/resample.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>

namespace qelora::dsp {
namespace {

/// The kernel is a sinc under a raised cosine, with so many zeros on each side.
constexpr int kZeros = 12;
/// Straight lines between so many values for each zero are right within 1e-5.
constexpr int kFineness = 512;

/// One side of the kernel, and zeros for what lies just beyond it.
const std::array<float, (kZeros + 1) * kFineness + 2>& Kernel() {
  static const auto kernel = [] {
    std::array<float, (kZeros + 1) * kFineness + 2> values{1};
    for (int i = 1; i < kZeros * kFineness; ++i) {
      const double angle = std::numbers::pi * i / kFineness;
      values[i] = static_cast<float>(std::sin(angle) / angle * std::pow(std::cos(angle / (2 * kZeros)), 2));
    }
    return values;
  }();
  return kernel;
}

}  // namespace

int ResampleReach(double step) {
  return static_cast<int>(std::ceil(kZeros * std::max(step, 1.0)));
}

void Resample(std::span<const float> signal, double offset, double step, std::span<float> samples) {
  const float* const kernel = Kernel().data();
  const int reach = ResampleReach(step);
  const double fine_per_sample = kFineness / std::max(step, 1.0);
  for (std::size_t i = 0; i < samples.size(); ++i) {
    const double place = offset + static_cast<double>(i) * step;
    const auto first = static_cast<std::int64_t>(place) - reach + 1;
    // For a place on a sample the last one would weigh nothing, and the signal may end before it.
    const auto taps = static_cast<int>(std::min<std::int64_t>(2 * reach, std::ssize(signal) - first));
    double sum = 0;
    double weights = 0;
    for (int tap = 0; tap < taps; ++tap) {
      const double fine = std::abs(static_cast<double>(first + tap) - place) * fine_per_sample;
      const auto index = static_cast<int>(fine);
      const double weight = kernel[index] + (fine - index) * (kernel[index + 1] - kernel[index]);
      sum += weight * signal[first + tap];
      weights += weight;
    }
    samples[i] = static_cast<float>(sum / weights);
  }
}

}  // namespace qelora::dsp
