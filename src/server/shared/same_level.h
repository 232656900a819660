#pragma once

#include <algorithm>
#include <cmath>

namespace qelora::server {

/// Whether two levels, or units per count, are the same but for the last digit. That may change when the sensitivity
/// from which they follow is saved as a text and read again.
inline bool IsSameLevel(float a, float b) {
  constexpr float kRounding = 1e-6f;
  return a == b || std::abs(a - b) <= kRounding * std::max(std::abs(a), std::abs(b));
}

}  // namespace qelora::server
