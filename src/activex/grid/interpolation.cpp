#include "activex/grid/interpolation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qelora::grid {
namespace {

double ClampedSample(std::span<const float> samples, int index) {
  return samples[std::clamp<int>(index, 0, samples.size() - 1)];
}

}  // namespace

double InterpolateLinear(std::span<const float> samples, double position) {
  const int index = static_cast<int>(position);
  return std::lerp(ClampedSample(samples, index), ClampedSample(samples, index + 1), position - index);
}

double InterpolateSpline(std::span<const float> samples, double position) {
  const int index = static_cast<int>(position);
  const double t = position - index;
  const double from = ClampedSample(samples, index);
  const double to = ClampedSample(samples, index + 1);
  const double slope_from = (to - ClampedSample(samples, index - 1)) / 2;
  const double slope_to = (ClampedSample(samples, index + 2) - from) / 2;
  const double rise = to - from;
  return from + t * (slope_from + t * (3 * rise - 2 * slope_from - slope_to + t * (slope_from + slope_to - 2 * rise)));
}

double InterpolateBandLimited(std::span<const float> samples, double position, double rest) {
  constexpr double kOnASample = 1e-6;
  const double nearest = std::round(position);
  if (std::abs(position - nearest) < kOnASample) return ClampedSample(samples, static_cast<int>(nearest));

  // sin(pi (position - j)) is the same for every j but for its sign.
  double sum = 0;
  double sign = 1;
  for (int j = 0; j < std::ssize(samples); ++j, sign = -sign) sum += sign * (samples[j] - rest) / (position - j);
  return rest + sum * std::sin(std::numbers::pi * position) / std::numbers::pi;
}

}  // namespace qelora::grid
