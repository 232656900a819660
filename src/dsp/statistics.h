#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Figures of a whole block. Sums are kept in double precision, so a small ripple on a large
// constant survives; a NaN makes them NaN. Extremes pass over NaN. Where a block has no value to
// judge, the result is zero.

namespace qelora::dsp {

template <typename Sample>
struct Extremes {
  Sample min{};
  Sample max{};

  /// The largest absolute value.
  double Peak() const {
    const double depth = -static_cast<double>(min);
    return depth > max ? depth : max;
  }
};

Extremes<std::int16_t> MinMax(std::span<const std::int16_t> values);
Extremes<std::int32_t> MinMax(std::span<const std::int32_t> values);
Extremes<float> MinMax(std::span<const float> values);
Extremes<double> MinMax(std::span<const double> values);

/// An extreme value and the first place where it stands.
struct Extremum {
  float value = 0;
  std::size_t index = 0;
};

Extremum Maximum(std::span<const float> values);
Extremum Minimum(std::span<const float> values);

double Sum(std::span<const float> values);
double Mean(std::span<const float> values);

double SumOfSquares(std::span<const float> values);
double SumOfSquares(std::span<const double> values);

/// The sample standard deviation (divisor n - 1).
double StandardDeviation(std::span<const float> values);
double StandardDeviation(std::span<const double> values);

/// The sum of a[i] * b[i] over `a`; `b` must be at least as long.
double DotProduct(std::span<const float> a, std::span<const float> b);

/// No value is NaN or infinite.
bool AllFinite(std::span<const float> values);
bool AllFinite(std::span<const double> values);

bool HasNan(std::span<const float> values);

/// What follows the last value that is not finite: all of them when there is none.
std::span<const float> AfterLastGap(std::span<const float> values);

/// HasNan that in the same pass copies the values to the start of `copy`, which must not overlap them.
bool CopyAndFindNan(std::span<const float> values, std::span<float> copy);

}  // namespace qelora::dsp
