#pragma once

namespace qelora::chart {

/// A stretch of an axis.
struct Interval {
  double from = 0;
  double to = 0;

  bool operator==(const Interval&) const = default;
};

}  // namespace qelora::chart
