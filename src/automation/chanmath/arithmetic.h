#pragma once

#include <cstdint>
#include <span>
#include <vector>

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

/// Brings successive blocks of a signal to other lengths by straight lines, one of its samples late.
class Resampler {
 public:
  /// Valid until the next call. A block that has the length already is handed back as it is.
  std::span<const float> Resample(std::span<const float> block, std::size_t length);
  void Reset() { last_ = 0; }

 private:
  float last_ = 0;
  std::vector<float> resampled_;
};

}  // namespace qelora::chanmath
