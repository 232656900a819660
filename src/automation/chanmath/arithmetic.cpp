#include "automation/chanmath/arithmetic.h"

#include <algorithm>
#include <cmath>

namespace qelora::chanmath {
namespace {

Levels UnscaledLevels(Operation operation, Levels a, Levels b) {
  using enum Operation;
  switch (operation) {
    case kAdd:
    case kSubtract:
      break;
    case kMultiply:
      return {a.maximum * b.maximum, a.minimal * b.minimal};
    case kDivide:
      return {a.maximum / b.minimal, a.minimal / b.maximum};
    case kMaximum:
    case kMinimum:
      return {std::max(a.maximum, b.maximum), std::min(a.minimal, b.minimal)};
    case kMean:
      return {(a.maximum + b.maximum) / 2, (a.minimal + b.minimal) / 2};
    case kModulus:
      return {std::hypot(a.maximum, b.maximum), std::hypot(a.minimal, b.minimal)};
    case kGeometricMean:
      return {std::sqrt(a.maximum * b.maximum), std::sqrt(a.minimal * b.minimal)};
  }
  return {a.maximum + b.maximum, a.minimal + b.minimal};
}

}  // namespace

void Formula::Apply(std::span<float> a, std::span<const float> b) const {
  const auto combine = [&](auto function) {
    for (std::size_t i = 0; i < a.size(); ++i) a[i] = function(a[i], b[i]) * multiplier + offset;
  };
  using enum Operation;
  switch (operation) {
    case kAdd:
      return combine([](float x, float y) { return x + y; });
    case kSubtract:
      return combine([](float x, float y) { return y - x; });
    case kMultiply:
      return combine([](float x, float y) { return x * y; });
    case kDivide:
      return combine([](float x, float y) { return x / y; });
    case kMaximum:
      return combine([](float x, float y) { return x > y || std::isnan(x) ? x : y; });
    case kMinimum:
      return combine([](float x, float y) { return x < y || std::isnan(x) ? x : y; });
    case kMean:
      return combine([](float x, float y) { return (x + y) / 2; });
    case kModulus:
      return combine([](float x, float y) { return std::sqrt(x * x + y * y); });
    case kGeometricMean:
      return combine([](float x, float y) { return std::sqrt(x * y); });
  }
}

Levels Formula::LevelsOf(Levels a, Levels b) const {
  const Levels levels = UnscaledLevels(operation, a, b);
  return {levels.maximum * std::abs(multiplier) + std::abs(offset), levels.minimal * std::abs(multiplier)};
}

}  // namespace qelora::chanmath
