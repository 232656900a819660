#pragma once

#include <algorithm>
#include <cmath>

#include "activex/common/ole_color.h"

/// How a value from a host, a saved block or the settings sheet is made fit for the block.
namespace qelora::glchart {

using activex::PlainColor;

inline constexpr int kMaxLineWidth = 10;
/// The font sizes that the sheet and a saved block may ask for.
inline constexpr int kMinAskedFontSize = 8;
inline constexpr int kMaxAskedFontSize = 30;
/// What stands in for NaN and the infinities.
inline constexpr double kFallbackStart = 0;
inline constexpr double kFallbackSpan = 100;

inline int Flag(int value) {
  return std::clamp(value, 0, 1);
}

inline double FiniteOr(double value, double fallback) {
  return std::isfinite(value) ? value : fallback;
}

template <typename Code>
Code Clamped(Code code, Code last) {
  return std::clamp(code, Code{0}, last);
}

/// A code of 0 to 2: one below becomes 0, one above becomes 1.
template <typename Code>
Code OneOfThree(Code code) {
  return code > Code{2} ? Code{1} : std::max(code, Code{0});
}

}  // namespace qelora::glchart
