#include "frame/fitted_range.h"

#include <algorithm>
#include <cmath>

namespace qelora::frame {

std::optional<FittedRange> FitRange(std::span<const float> values, double flat_span) {
  constexpr double kMarginShare = 0.1;
  double lowest = HUGE_VAL;
  double highest = -HUGE_VAL;
  for (const double value : values) {
    if (!std::isfinite(value)) continue;
    lowest = std::min(lowest, value);
    highest = std::max(highest, value);
  }
  if (lowest > highest) return std::nullopt;
  if (lowest == highest) highest += flat_span;
  const double top = highest + kMarginShare * (highest - lowest);
  const double bottom = lowest - kMarginShare * (top - lowest);
  return FittedRange{bottom, top - bottom};
}

std::span<const float> PointsInView(std::span<const float> curve, double start, double width) {
  if (curve.empty()) return {};
  const auto count = static_cast<double>(curve.size());
  const auto inside = [&](double point) {
    return static_cast<std::size_t>(point > 0 ? std::min(point, count - 1) : 0);
  };
  const double first_point = std::trunc(start * count);
  const std::size_t first = inside(first_point);
  const std::size_t last = std::max(inside(first_point + width * count), first);
  return curve.subspan(first, last - first + 1);
}

}  // namespace qelora::frame
