#pragma once

#include <cstddef>
#include <vector>

namespace qelora::polar {

inline constexpr double kTurnDegrees = 360;

/// Values at equal steps of the angle, in degrees from the right and counter-clockwise. NaN is a gap.
struct Curve {
  std::vector<float> values;
  double first_degrees = 0;
  double last_degrees = kTurnDegrees;

  double DegreesOf(std::size_t point) const;
  /// The angle at which the curve, going on from its last point, is back at its first.
  double ClosingDegrees() const;
  /// The point that lies nearest to a direction; 0 when there are none.
  std::size_t PointAt(double degrees) const;
};

}  // namespace qelora::polar
