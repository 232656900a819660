#include "activex/lampctl/digit_row.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>

namespace qelora::activex {
namespace {

constexpr double kRoundsUpFrom = 0.7;

/// What a computed number may fall short of the whole number that it stands for.
constexpr double kTolerance = 1e-4;

std::int64_t PowerOfTen(int exponent) {
  std::int64_t power = 1;
  while (exponent-- > 0) power *= 10;
  return power;
}

/// The decimal number that a float stands for: 123.7, not 123.69999695.
double AsWritten(float value) {
  char text[32];
  const char* end = std::to_chars(std::begin(text), std::end(text), value).ptr;
  double written = value;
  std::from_chars(text, end, written);
  return written;
}

/// Drops the fraction, unless it is `rounds_up_from` or more.
double Whole(double number, double rounds_up_from) {
  return std::copysign(std::floor(std::abs(number) + (1 - rounds_up_from) + kTolerance), number);
}

}  // namespace

float DigitRow::Value() const {
  return static_cast<float>(static_cast<double>(units_) / PowerOfTen(decimals_));
}

void DigitRow::SetValue(float value) {
  if (!std::isnan(value)) Store(ToUnits(value));
}

void DigitRow::SetLimits(float min, float max) {
  if (std::isnan(min) || std::isnan(max)) return;
  min_ = min;
  max_ = max;
  Store(units_);
}

void DigitRow::SetFormat(int positions, int decimals) {
  const float value = Value();
  positions_ = std::clamp(positions, 1, kMaxPositions);
  decimals_ = std::clamp(decimals, 0, positions_ - 1);
  SetValue(value);
}

int DigitRow::Digit(int position) const {
  return std::abs(units_) / PlaceValue(position) % 10;
}

void DigitRow::SetDigit(int position, int digit) {
  const std::int64_t magnitude = std::abs(units_) + (digit - Digit(position)) * PlaceValue(position);
  const bool only_negative_allowed = max_ <= 0;
  Store(IsNegative() || only_negative_allowed ? -magnitude : magnitude);
}

void DigitRow::Step(int position, int direction, float step) {
  const bool snaps = std::isnormal(step);
  const double increment = snaps && position == positions_ - 1 ? ToUnits(step) : PlaceValue(position);
  const double units = units_ + direction * increment;
  Store(snaps ? Whole(units / increment, 1) * increment : units);
}

std::int64_t DigitRow::PlaceValue(int position) const {
  return PowerOfTen(positions_ - 1 - position);
}

double DigitRow::ToUnits(float value) const {
  return AsWritten(value) * PowerOfTen(decimals_);
}

void DigitRow::Store(double units) {
  // The limits are rounded inwards, so that rounding never carries the number past one of them.
  const double lowest = std::ceil(ToUnits(min_) - kTolerance);
  const double highest = std::floor(ToUnits(max_) + kTolerance);
  const double limited = lowest <= highest ? std::clamp(Whole(units, kRoundsUpFrom), lowest, highest)
                                           : Whole(ToUnits(min_), kRoundsUpFrom);
  const double all_nines = PowerOfTen(positions_) - 1;
  units_ = static_cast<std::int64_t>(std::clamp(limited, -all_nines, all_nines));
}

}  // namespace qelora::activex
