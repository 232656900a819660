#pragma once

#include <cstdint>

namespace qelora::measurements {

/// How often a meter gives a result: every 0.1 s, 1 s or 10 s.
enum class Averaging : std::int32_t { kFast, kSlow, kVerySlow };

/// The averaging time in tenths of a second.
constexpr int TenthsIn(Averaging averaging) {
  return averaging == Averaging::kFast ? 1 : averaging == Averaging::kSlow ? 10 : 100;
}

}  // namespace qelora::measurements
