#pragma once

#include <QRgb>
#include <algorithm>
#include <array>

#include "activex/chart/color_ramp.h"

namespace qelora::activex {

/// Turns the levels of a frame into places on the level range, and those into the colours of the colour bar.
class LevelScale {
 public:
  /// Levels are first held between `lower_limit` and `upper_limit`.
  LevelScale(double low, double span, double lower_limit, double upper_limit, chart::Ramp ramp);

  /// 0 at the bottom of the range and below it, 1 at its top and above it. NaN lies at the bottom.
  float FractionOf(float level) const { return std::min(std::max(lowest_, (level - low_) * per_level_), highest_); }

  bool operator==(const LevelScale&) const = default;

  QRgb ColorAt(float fraction) const { return colors_[static_cast<int>(fraction * kSteps + 0.5f)]; }

 private:
  static constexpr int kSteps = 1000;

  float low_;
  float per_level_;
  float lowest_ = 0;
  float highest_ = 1;
  std::array<QRgb, kSteps + 1> colors_;
};

}  // namespace qelora::activex
