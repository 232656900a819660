#pragma once

#include <optional>

#include "activex/chart/zones.h"

namespace qelora::chart {

/// What a click or a notch of the wheel on a scale asks of that scale's window.
struct ScaleStep {
  enum class Axis { kX, kY };
  enum class Action { kScroll, kZoom };

  Axis axis;
  Action action;
  bool forwards;  ///< Towards larger values, or zooming in.
  bool fine;      ///< A notch's small step, not a click's large one.

  bool IsOnX() const { return axis == Axis::kX; }
  bool IsZoom() const { return action == Action::kZoom; }

  /// The share of its span by which the window scrolls; negative backwards.
  double Share() const;
  /// What zooming multiplies the span by.
  double Factor() const;
};

/// What a click and a notch leave of a span when zooming in.
inline constexpr double kClickZoom = 0.8;
inline constexpr double kWheelZoom = 0.98;

/// Both are empty for a zone that is no quarter of a scale. A click's direction is that of its quarter; a notch's is
/// that of the wheel, where `forwards` is away from the user.
std::optional<ScaleStep> ClickStep(Zone zone);
std::optional<ScaleStep> WheelStep(Zone zone, bool forwards);

}  // namespace qelora::chart
