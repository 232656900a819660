#include "activex/chart/color_ramp.h"

#include <algorithm>
#include <cmath>

namespace qelora::chart {
namespace {

constexpr int kFull = 255;
constexpr int kSections = 5;

/// The square root keeps the mixed colours as bright as the pure ones.
int Intensity(double share) {
  return static_cast<int>(std::sqrt(share) * 255.9);
}

}  // namespace

QRgb RampColor(double level, Ramp ramp) {
  level = level > 0 ? std::min(level, 1.0) : 0.0;
  if (ramp == Ramp::kGrey) {
    const int grey = static_cast<int>((1 - level) * kFull);
    return qRgb(grey, grey, grey);
  }
  const double position = kSections * level;
  const int section = static_cast<int>(position);
  const double share = position - section;
  switch (section) {
    case 0:
      return qRgb(0, 0, Intensity(share));
    case 1:
      return qRgb(0, Intensity(share), kFull);
    case 2:
      return qRgb(0, kFull, Intensity(1 - share));
    case 3:
      return qRgb(Intensity(share), kFull, 0);
    case 4:
      return qRgb(kFull, Intensity(1 - share), 0);
    default:
      return qRgb(kFull, 0, 0);
  }
}

}  // namespace qelora::chart
