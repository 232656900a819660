#include "activex/polar/curve.h"

#include <algorithm>
#include <cmath>

namespace qelora::polar {

double Curve::DegreesOf(std::size_t point) const {
  return values.size() < 2 ? first_degrees
                           : first_degrees + (last_degrees - first_degrees) * point / (values.size() - 1);
}

double Curve::ClosingDegrees() const {
  const double sweep = last_degrees - first_degrees;
  const double turns = std::max(std::ceil(std::abs(sweep) / kTurnDegrees), 1.0);
  return first_degrees + std::copysign(turns * kTurnDegrees, sweep);
}

std::size_t Curve::PointAt(double degrees) const {
  const double sweep = last_degrees - first_degrees;
  if (values.size() < 2 || sweep == 0) return 0;
  const double turned = sweep > 0 ? degrees - first_degrees : first_degrees - degrees;
  const double along = turned - kTurnDegrees * std::floor(turned / kTurnDegrees);
  const std::size_t last = values.size() - 1;
  if (along <= std::abs(sweep)) return std::llround(along / std::abs(sweep) * last);
  return along - std::abs(sweep) < kTurnDegrees - along ? last : 0;
}

}  // namespace qelora::polar
