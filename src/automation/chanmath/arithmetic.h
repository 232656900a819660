#pragma once

#include <cstdint>
#include <span>

namespace qelora::chanmath {

/// The numbers are stored in settings.
enum class Operation : std::int32_t {
  kAdd,
  kSubtract,  ///< B - A
  kMultiply,
  kDivide,  ///< A / B
  kMaximum,
  kMinimum,
  kMean,
  kModulus,
  kGeometricMean,
};

/// A channel's full scale and its smallest step.
struct Levels {
  float maximum;
  float minimal;
};

/// multiplier · operation(A, B) + offset
struct Formula {
  /// The result takes the place of `a`; `b` is as long. A gap in either is a gap in the result.
  void Apply(std::span<float> a, std::span<const float> b) const;
  Levels LevelsOf(Levels a, Levels b) const;

  Operation operation = Operation::kAdd;
  float multiplier = 1;
  float offset = 0;
};

}  // namespace qelora::chanmath
