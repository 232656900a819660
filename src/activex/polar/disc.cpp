#include "activex/polar/disc.h"

#include <QtMath>
#include <algorithm>
#include <cmath>

#include "activex/chart/ticks.h"

namespace qelora::polar {

Disc::Disc(const QRect& area, chart::ValueRange values)
    : centre_(area.center()),
      radius_(std::max(std::min(area.width(), area.height()) / 2, 1)),
      centre_value_(std::min(values.min, 0.0f)) {
  // A flat curve below zero lies at the centre, and the rim is 0. With nothing but zeros the rim is 1.
  const double highest = values.max > centre_value_ ? values.max : (centre_value_ < 0 ? 0 : 1);
  constexpr int kFewestCircles = 4;
  constexpr int kKeepExactStep = 10;
  step_ = chart::NiceStep(highest - centre_value_, chart::Divisions(static_cast<int>(radius_), kFewestCircles),
                          kKeepExactStep);
  // A float that stands for a round number may lie just above it.
  constexpr double kRounding = 1e-5;
  rim_value_ = std::max(step_ * std::ceil(highest / step_ - kRounding), highest);
}

QPointF Disc::Outwards(double degrees) {
  const double radians = qDegreesToRadians(degrees);
  return {std::cos(radians), -std::sin(radians)};
}

double Disc::DegreesAt(QPointF position) const {
  return qRadiansToDegrees(std::atan2(centre_.y() - position.y(), position.x() - centre_.x()));
}

}  // namespace qelora::polar
