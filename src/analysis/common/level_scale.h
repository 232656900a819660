#pragma once

#include <span>

#include "analysis/common/options.h"

namespace qelora::analysis {

/// The level of 0 dB for a channel that has none.
inline constexpr float kFallbackReference = 1e-6f;

/// How powers become the levels that are shown.
struct LevelScale {
  YScale y_scale = YScale::kDecibel;
  /// The amplitude of 0 dB; `kFallbackReference` when it is not positive.
  float reference = 0;
  /// In decibels, the least power that is shown.
  float power_floor = 0;
  /// On the linear scale, whether the power itself is shown and not its root.
  bool shows_power = false;

  /// `levels` sets the length, and may be `power` itself.
  void ToLevels(std::span<const float> power, std::span<float> levels) const;

  bool operator==(const LevelScale&) const = default;
};

}  // namespace qelora::analysis
