#pragma once

#include <QRgb>

namespace qelora::chart {

/// The two colour scales of the colour maps and of their legend.
enum class Ramp {
  kColor,  ///< Black, blue, cyan, green, yellow, red.
  kGrey,   ///< White to black.
};

/// Opaque colour of a level on the scale, 0 at its bottom and 1 at its top.
/// Levels beyond the ends take the colour of that end; NaN takes the bottom's.
QRgb RampColor(double level, Ramp ramp = Ramp::kColor);

}  // namespace qelora::chart
