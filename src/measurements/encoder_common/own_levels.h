#pragma once

#include <algorithm>
#include <limits>
#include <span>

#include "dsp/statistics.h"

namespace qelora::encoder {

/// The levels of a signal beside phase A, which need not be those of phase A: the lowest and the highest that it has
/// had.
class OwnLevels {
 public:
  /// The next block of both signals, with the levels of phase A.
  void Take(std::span<const float> signal, std::span<const float> a, const dsp::Extremes<float>& a_levels) {
    const dsp::Extremes<float> found = dsp::MinMax(signal);
    levels_ = {std::min(levels_.min, found.min), std::max(levels_.max, found.max)};
    // The user may have set both levels to the centre of phase A.
    const dsp::Extremes<float> wide = a_levels.max > a_levels.min ? a_levels : dsp::MinMax(a);
    a_swing_ = std::max(a_swing_, wide.max - wide.min);
  }

  const dsp::Extremes<float>& levels() const { return levels_; }
  /// Whether it has swung a third as far as phase A. What has not tells nothing of its levels.
  bool AreKnown() const { return 3 * (levels_.max - levels_.min) > a_swing_; }

 private:
  dsp::Extremes<float> levels_{std::numeric_limits<float>::max(), std::numeric_limits<float>::lowest()};
  float a_swing_ = 0;
};

}  // namespace qelora::encoder
