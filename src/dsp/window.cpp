#include "dsp/window.h"

#include <cassert>
#include <cmath>
#include <numbers>

#include "dsp/statistics.h"
#include "dsp/vectorised.h"

namespace qelora::dsp {
namespace {

using std::numbers::pi;

/// Shorter windows would be all zeros, or undefined.
constexpr std::size_t kShortestTaperedLength = 4;
constexpr double kStandardBlackmanAlpha = 0.16;
constexpr double kKaiserBeta = pi;

double Blackman(double alpha, double angle) {
  return (1 - alpha - std::cos(angle) + alpha * std::cos(2 * angle)) / 2;
}

/// The weight of point `index` in a window whose points run from 0 to `last`.
double Weight(WindowKind kind, double index, double last) {
  const double angle = 2 * pi * index / last;
  const double from_centre = 2 * index / last - 1;
  switch (kind) {
    case WindowKind::kRectangular:
      break;
    case WindowKind::kHann:
      return 0.5 - 0.5 * std::cos(angle);
    case WindowKind::kHamming:
      return 0.54 - 0.46 * std::cos(angle);
    case WindowKind::kBlackmanOptimal:
      return Blackman(0.5 / (1 + std::cos(2 * pi / last)), angle);
    case WindowKind::kBartlett:
      return 1 - std::abs(from_centre);
    case WindowKind::kBlackmanStandard:
      return Blackman(kStandardBlackmanAlpha, angle);
    case WindowKind::kKaiser: {
      static const double centre_value = std::cyl_bessel_i(0.0, kKaiserBeta);
      return std::cyl_bessel_i(0.0, kKaiserBeta * std::sqrt(1 - from_centre * from_centre)) / centre_value;
    }
  }
  return 1;
}

QELORA_VECTORISED void Weigh(std::span<const float> weights, std::span<const float> block, std::span<float> out,
                             float centre) {
  for (std::size_t i = 0; i < weights.size(); ++i) out[i] = (block[i] - centre) * weights[i];
}

}  // namespace

double WindowWeight(WindowKind kind, std::size_t index, std::size_t length) {
  return length < kShortestTaperedLength ? 1
                                         : Weight(kind, static_cast<double>(index), static_cast<double>(length - 1));
}

Window::Window(WindowKind kind, std::size_t length) : weights_(length, 1.0f) {
  if (length < kShortestTaperedLength) return;
  const std::size_t last = length - 1;
  for (std::size_t i = 0; i <= last / 2; ++i) {
    weights_[i] = weights_[last - i] = static_cast<float>(WindowWeight(kind, i, length));
  }
  mean_ = dsp::Mean(weights_);
  noise_bandwidth_ = SumOfSquares(weights_) / static_cast<double>(length) / (mean_ * mean_);
}

void Window::Apply(std::span<const float> block, std::span<float> out, float centre) const {
  assert(block.size() >= weights_.size() && out.size() >= weights_.size());
  Weigh(weights_, block, out, centre);
}

}  // namespace qelora::dsp
