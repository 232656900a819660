#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

namespace qelora::chart {

/// The smallest and the largest of some values; empty until it has taken one in.
struct ValueRange {
  float min = std::numeric_limits<float>::infinity();
  float max = -std::numeric_limits<float>::infinity();

  bool IsEmpty() const { return min > max; }

  /// Widens the range to hold `value`. NaN is passed over.
  void Include(float value) {
    min = value < min ? value : min;
    max = value > max ? value : max;
  }

  /// The same, passing over the infinities too.
  void IncludeFinite(float value) {
    if (std::isfinite(value)) Include(value);
  }
};

/// `range` widened to hold all of `values`, which is how a dense curve becomes one extent per pixel column.
/// NaN is passed over. Vectorised: call it once per column rather than looping over the points.
ValueRange MinMax(std::span<const float> values, ValueRange range = {});

/// The rows that a curve covers in one pixel column, both ends included. The default covers none.
struct ColumnSpan {
  int top = std::numeric_limits<int>::max();
  int bottom = std::numeric_limits<int>::min();

  bool IsEmpty() const { return top > bottom; }
};

/// The smallest span that covers both.
inline ColumnSpan Union(ColumnSpan one, ColumnSpan other) {
  return {std::min(one.top, other.top), std::max(one.bottom, other.bottom)};
}

}  // namespace qelora::chart
