#include "activex/grid/interpolation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qelora::grid {
namespace {

double ClampedSample(std::span<const float> samples, int index) {
  return samples[std::clamp<int>(index, 0, samples.size() - 1)];
}

/// The sample, or `stand_in` where it is missing.
double SampleOr(double stand_in, std::span<const float> samples, int index) {
  const double sample = ClampedSample(samples, index);
  return std::isnan(sample) ? stand_in : sample;
}

/// The two samples around a position, and how far the position lies from the first of them.
struct Neighbours {
  Neighbours(std::span<const float> samples, double position)
      : index(static_cast<int>(position)),
        t(position - index),
        from(ClampedSample(samples, index)),
        to(t == 0 ? from : ClampedSample(samples, index + 1)) {}

  int index;
  double t;
  double from;
  double to;
};

}  // namespace

double InterpolateLinear(std::span<const float> samples, double position) {
  const Neighbours near(samples, position);
  return near.from + near.t * (near.to - near.from);
}

double InterpolateSpline(std::span<const float> samples, double position) {
  const auto [index, t, from, to] = Neighbours(samples, position);
  const double slope_from = (to - SampleOr(from, samples, index - 1)) / 2;
  const double slope_to = (SampleOr(to, samples, index + 2) - from) / 2;
  const double rise = to - from;
  return from + t * (slope_from + t * (3 * rise - 2 * slope_from - slope_to + t * (slope_from + slope_to - 2 * rise)));
}

double InterpolateBandLimited(std::span<const float> samples, double position, double rest) {
  constexpr double kOnASample = 1e-6;
  const double nearest = std::round(position);
  if (std::abs(position - nearest) < kOnASample) return ClampedSample(samples, static_cast<int>(nearest));
  const Neighbours near(samples, position);
  if (std::isnan(near.from + near.to)) return NAN;

  // sin(pi (position - j)) is the same for every j but for its sign.
  double sum = 0;
  double sign = 1;
  for (int j = 0; j < std::ssize(samples); ++j, sign = -sign) {
    const double excess = samples[j] - rest;
    if (!std::isnan(excess)) sum += sign * excess / (position - j);
  }
  return rest + sum * std::sin(std::numbers::pi * position) / std::numbers::pi;
}

}  // namespace qelora::grid
