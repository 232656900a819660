#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "formats/number_pairs.h"

namespace qelora::regulator {

/// A set value in time. Each point is a duration and the value that is reached at its end, along a straight line; the
/// first value is held for its duration. A single point holds for ever.
class Profile {
 public:
  explicit Profile(std::vector<formats::NumberPair> points = {}) : points_(std::move(points)) {}

  /// Empty after the last point.
  std::optional<double> ValueAt(double time_s) const;
  double LargestValue() const;

 private:
  std::vector<formats::NumberPair> points_;
};

}  // namespace qelora::regulator
