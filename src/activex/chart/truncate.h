#pragma once

namespace qelora::chart {

/// `value` cut to a whole number. One far outside any picture or curve, or NaN, stays far outside without overflowing.
inline int Truncate(double value) {
  constexpr double kFar = 1e9;
  return static_cast<int>(value > -kFar ? (value < kFar ? value : kFar) : -kFar);
}

}  // namespace qelora::chart
