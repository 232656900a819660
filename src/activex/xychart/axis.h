#pragma once

#include <QString>

namespace qelora::xychart {

/// The visible stretch of one axis, and the limits that the user's zooming and scrolling respect.
struct Axis {
  float lower = -500;
  float span = 1000;
  float lower_limit = -500;
  float upper_limit = 500;
  QString format;  ///< Of the read-out.

  /// Where `value` lies in the visible stretch: 0 at its start and 1 at its end.
  double ShareOf(double value) const { return (value - lower) / span; }
  double ValueAt(double share) const { return lower + share * span; }
  double Range() const { return double{upper_limit} - lower_limit; }

  /// Moves the stretch by a share of its span, up to the limit in that direction.
  void Scroll(double share);
  void SetAbout(double centre, double new_span);
  /// Changes the span about the centre.
  void Resize(double new_span) { SetAbout(ValueAt(0.5), new_span); }
  void KeepInsideLimits();
};

}  // namespace qelora::xychart
