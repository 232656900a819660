#pragma once

#include "activex/chart/interval.h"

namespace qelora::grid {

/// The part of the data that a grid shows, and the rules that keep it inside the data and the Y limits.
///
/// Each setter adjusts its value to the others as they stand, so the order of the calls matters.
struct ViewWindow {
  double x_first = 0;  ///< X of the first point.
  double x_end = 100;  ///< X one step past the last point.
  double left = 0;
  double width = 100;
  double bottom = 0;
  double height = 100;
  int limit_y = 0;  ///< Non-zero keeps the window between the two limits.
  double lower_limit = -1e6;
  double upper_limit = 1e6;
  double min_span = 0.001;

  void SetXFirst(double x);
  void SetXEnd(double x);
  void SetLeft(double x);
  void SetWidth(double span);
  void SetBottom(double y);
  void SetHeight(double span);
  void SetLowerLimit(double y);
  void SetUpperLimit(double y);

  /// Shows the part of the data, or of what the Y limits allow, that lies between these ends.
  void ShowX(chart::Interval x);
  void ShowY(chart::Interval y);

  /// Moves the window by a share of its own size: right or up when positive.
  void ScrollX(double share);
  void ScrollY(double share);

  /// Multiplies the width by `factor` about the X that lies at `anchor` (0 to 1) of it, down to five of `points`.
  void ZoomX(double factor, double anchor, int points);

  /// Multiplies the height by `factor` about the centre. A window lower than `min_span` refuses to shrink.
  /// When a limit is in the way the window gives way downwards (`ZoomY`), or only keeps its bottom above the lower
  /// limit (`ZoomYFine`).
  void ZoomY(double factor);
  void ZoomYFine(double factor);

  /// Shows `low` to `high` with a tenth of their distance to spare on either side.
  void FitY(double low, double high);

  /// Replaces what cannot be drawn: spans that are not positive, and values that are not finite.
  void Repair();

  /// Fractional index of `x` in a curve of `points`.
  double IndexAt(double x, int points) const { return (x - x_first) / (x_end - x_first) * points; }
  double XOf(int index, int points) const { return x_first + (x_end - x_first) / points * index; }
  /// How many of a curve's `points` the window spans.
  double PointsInView(int points) const { return points * width / (x_end - x_first); }

 private:
  void FollowDataRange();
  void FollowLimits();
  bool ScaleY(double factor);
  void KeepInsideLimits();
};

}  // namespace qelora::grid
