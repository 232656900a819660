#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace qelora::platform {

/// The value as another type of up to 32 bits, or the nearest that this has. An integer loses the fraction, and is 0
/// for NaN.
template <typename Number, typename Value>
Number Saturated(Value value) {
  using Wide = std::conditional_t<std::integral<Value>, std::int64_t, double>;
  using Limits = std::numeric_limits<Number>;
  if (std::integral<Number> && std::isnan(static_cast<double>(value))) return 0;
  return static_cast<Number>(std::clamp<Wide>(value, Limits::lowest(), Limits::max()));
}

}  // namespace qelora::platform
