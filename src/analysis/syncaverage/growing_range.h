#pragma once

#include <algorithm>
#include <optional>
#include <span>

#include "analysis/windows/chart_setup.h"
#include "dsp/statistics.h"

namespace qelora::syncaverage {

/// A range of levels that holds zero and all values so far. It seldom changes, so the user's own zoom lasts.
class GrowingRange {
 public:
  /// The new range, when the values have left the old one.
  std::optional<analysis::Range> Take(std::span<const float> values) {
    constexpr double kHeadroom = 1.2;
    const auto [lowest, highest] = dsp::MinMax(values);
    if (lowest >= bottom_ && highest <= top_) return std::nullopt;
    bottom_ = std::min(bottom_, kHeadroom * lowest);
    top_ = std::max(top_, kHeadroom * highest);
    return analysis::Range{bottom_, top_ - bottom_};
  }

 private:
  double bottom_ = 0;
  double top_ = 0;
};

}  // namespace qelora::syncaverage
