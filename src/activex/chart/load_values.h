#pragma once

#include <algorithm>
#include <functional>
#include <span>

namespace qelora::chart {

/// How every chart takes an array from its host: as many of `values` as `target` holds, each through `convert`, and
/// the last of too few in all that remains. No values change nothing. Returns how many were taken.
template <typename T, typename Convert = std::identity>
std::size_t LoadValues(std::span<const T> values, std::span<T> target, Convert convert = {}) {
  const std::size_t taken = std::min(values.size(), target.size());
  if (taken == 0) return 0;
  std::ranges::transform(values.first(taken), target.begin(), convert);
  std::ranges::fill(target.subspan(taken), T{target[taken - 1]});
  return taken;
}

/// A sample as every curve holds it: an infinity, which has no place on a scale, is a gap like NaN.
inline float AsSample(float value) {
  return value + 0 * value;  // Zero times an infinity is NaN: that needs no branch.
}

/// `LoadValues` for the samples of a curve.
inline void LoadSamples(std::span<const float> values, std::span<float> target) {
  LoadValues(values, target, [](float value) { return AsSample(value); });
}

}  // namespace qelora::chart
