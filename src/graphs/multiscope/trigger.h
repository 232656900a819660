#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace qelora::multiscope {

enum class Slope : std::int32_t { kRising, kFalling };

/// The first sample beyond the level that follows one short of it; a sample on the level is neither. A block that
/// begins on the level needs none short of it, and one that never falls short of it crosses at its start. After a gap,
/// which is NaN, the search begins anew: what lies before it makes no crossing with what follows.
std::optional<std::size_t> FindCrossing(std::span<const float> block, float level, Slope slope);

/// Keeps the last triggered sweep on screen for two seconds, after which the sweeps run free.
class HoldOff {
 public:
  /// Ends a cycle of `period_s`, and tells whether its sweep is shown.
  bool Shows(bool triggered, double period_s);
  /// For a trigger that has been switched off.
  void Release();

 private:
  int cycles_left_ = 0;
};

}  // namespace qelora::multiscope
