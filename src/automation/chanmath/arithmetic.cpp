#include "automation/chanmath/arithmetic.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qelora::chanmath {
namespace {

Levels UnscaledLevels(Operation operation, Levels a, Levels b) {
  using enum Operation;
  switch (operation) {
    case kAdd:
      break;
    case kSubtract:
      return {a.maximum + b.maximum, std::abs(a.minimal - b.minimal)};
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

std::span<const float> Resampler::Resample(std::span<const float> block, std::size_t length) {
  const float before = std::exchange(last_, block.back());
  if (block.size() == length) return block;
  resampled_.resize(length);
  for (std::size_t i = 0; i < length; ++i) {
    const double position = static_cast<double>(i * block.size()) / static_cast<double>(length);
    const auto next = static_cast<std::size_t>(position);
    const auto share = static_cast<float>(position - static_cast<double>(next));
    resampled_[i] = (next == 0 ? before : block[next - 1]) * (1 - share) + block[next] * share;
  }
  return resampled_;
}

}  // namespace qelora::chanmath
