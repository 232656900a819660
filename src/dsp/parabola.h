#pragma once

namespace qelora::dsp {

struct Vertex {
  /// In steps from the middle value; within half a step when that is the highest or the lowest of the three.
  double offset = 0;
  double value = 0;
};

/// The top or bottom of the parabola through three neighbouring values; the middle one when they lie on a line.
constexpr Vertex ParabolaVertex(double before, double middle, double after) {
  const double curvature = (before - middle) + (after - middle);
  if (curvature == 0) return {0, middle};
  const double slope = (after - before) / 2;
  const double offset = -slope / curvature;
  return {offset, middle + slope * offset / 2};
}

}  // namespace qelora::dsp
