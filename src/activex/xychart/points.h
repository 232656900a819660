#pragma once

#include <algorithm>
#include <array>
#include <limits>
#include <span>

#include "activex/chart/columns.h"
#include "activex/xychart/plane.h"
#include "activex/xychart/track.h"

namespace qelora::xychart {

/// The X, Y and Z of a curve: `length` places, of which the first `count` hold points. Streamed points enter at index
/// 0, at a cost that does not depend on the length.
class Points {
 public:
  int length() const { return tracks_[kX].size(); }
  int count() const { return std::clamp(claimed_count_, 0, length()); }

  /// The count as the host last set it, which may be out of range.
  int claimed_count() const { return claimed_count_; }
  void ClaimCount(int count) { claimed_count_ = count; }

  /// All places of a coordinate, held or not. `axis` is not `kTime`.
  const Track& operator[](AxisId axis) const { return tracks_[axis]; }
  /// The coordinate of a point; NaN at a place that holds none.
  float ValueAt(AxisId axis, int index) const {
    return index >= 0 && index < count() ? tracks_[axis][index] : std::numeric_limits<float>::quiet_NaN();
  }

  /// Makes `length` places, all zero and none held.
  void Reset(int length);

  /// Fills one coordinate of all places, which then count as held. The last of too few `values` fills the rest.
  void Load(AxisId axis, std::span<const float> values, bool reversed);

  /// Puts a point of two or three coordinates at index 0 and moves those coordinates of the others up. With `grow` the
  /// length becomes the new count; otherwise the point in the last place falls off.
  void Push(std::span<const float> coordinates, bool grow);

  /// The extremes of a coordinate over the places from `begin` to before `end`, gaps aside; 0 when there is
  /// nothing else.
  chart::ValueRange Extremes(AxisId axis, int begin, int end) const;

 private:
  std::array<Track, 3> tracks_;
  int claimed_count_ = 0;
};

}  // namespace qelora::xychart
