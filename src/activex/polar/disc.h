#pragma once

#include <QPointF>
#include <QRect>

#include "activex/chart/columns.h"

namespace qelora::polar {

/// The round field of the plot, in the widget's logical pixels, and the values that its radius stands for.
class Disc {
 public:
  /// The largest that fits `area`. Its centre is 0, or the lowest of `values` when that is negative, and its rim is
  /// the first circle of the scale that holds the highest.
  Disc(const QRect& area, chart::ValueRange values);

  QPointF centre() const { return centre_; }
  double radius() const { return radius_; }
  double centre_value() const { return centre_value_; }
  double rim_value() const { return rim_value_; }
  /// From one circle of the scale to the next.
  double step() const { return step_; }

  double RadiusOf(double value) const { return radius_ * (value - centre_value_) / (rim_value_ - centre_value_); }
  /// The step of one pixel outwards at an angle.
  static QPointF Outwards(double degrees);
  QPointF At(double degrees, double radius) const { return centre_ + radius * Outwards(degrees); }
  double DegreesAt(QPointF position) const;

 private:
  QPointF centre_;
  double radius_;
  double centre_value_;
  double rim_value_;
  double step_;
};

}  // namespace qelora::polar
