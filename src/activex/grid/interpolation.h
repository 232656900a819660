#pragma once

#include <span>

namespace qelora::grid {

// The value of a curve between its samples. `position` is a fractional index from 0 to the last sample's. Beside a
// missing sample, which is NaN, the curve has no value; on a sample it always has that one's.

/// Along the straight line between the two neighbours.
double InterpolateLinear(std::span<const float> samples, double position);

/// Along the cardinal spline of tension 0.5 through the samples.
double InterpolateSpline(std::span<const float> samples, double position);

/// The band-limited signal that has these samples, taken to be `rest` before and after them and where one is missing.
double InterpolateBandLimited(std::span<const float> samples, double position, double rest);

}  // namespace qelora::grid
