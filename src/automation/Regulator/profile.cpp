#include "automation/Regulator/profile.h"

#include <algorithm>
#include <cmath>

namespace qelora::regulator {

std::optional<double> Profile::ValueAt(double time_s) const {
  if (points_.empty()) return std::nullopt;
  double from = points_.front().second;
  if (points_.size() == 1) return from;
  double start_s = 0;
  for (const auto& [duration_s, value] : points_) {
    if (start_s + duration_s > time_s) return std::lerp(from, value, (time_s - start_s) / duration_s);
    start_s += duration_s;
    from = value;
  }
  return std::nullopt;
}

double Profile::LargestValue() const {
  return points_.empty() ? 0 : std::ranges::max(points_, {}, &formats::NumberPair::second).second;
}

}  // namespace qelora::regulator
