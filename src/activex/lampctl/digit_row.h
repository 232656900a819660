#pragma once

#include <cstdint>

namespace qelora::activex {

/// A signed number on a fixed row of decimal positions. It always lies within its limits and is exactly what the
/// positions show. Position 0 is the most significant.
class DigitRow {
 public:
  static constexpr int kMaxPositions = 10;

  float Value() const;
  /// Rounds up from 0.7 of the last position, and saturates where the row is too short. NaN changes nothing.
  void SetValue(float value);

  float Min() const { return min_; }
  float Max() const { return max_; }
  /// Where the limits cross, `min` holds.
  void SetLimits(float min, float max);

  int Positions() const { return positions_; }
  int Decimals() const { return decimals_; }
  /// At least one position stays before the point.
  void SetFormat(int positions, int decimals);

  bool IsNegative() const { return units_ < 0; }
  int Digit(int position) const;
  void SetDigit(int position, int digit);

  /// Adds the place value of `position`, times `direction` (1 or -1). A `step` other than 0 replaces the place value of
  /// the last position, and makes the result a multiple of what was added.
  void Step(int position, int direction, float step);

 private:
  std::int64_t PlaceValue(int position) const;
  double ToUnits(float value) const;
  void Store(double units);

  float min_ = -9999.999f;
  float max_ = 9999.999f;
  int positions_ = 8;
  int decimals_ = 3;
  std::int64_t units_ = 1000;  ///< The number, counted in its last position.
};

}  // namespace qelora::activex
