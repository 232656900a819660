#include "analysis/tfspectrum/geometry.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace qelora::tfspectrum {

double Geometry::BinWidthHz() const {
  const int order = static_cast<int>(std::log2(BasebandRateHz() / nominal_resolution_hz + 0.5)) + 1;
  return std::ldexp(BasebandRateHz(), -order);
}

int Geometry::WindowLength() const {
  constexpr double kLongest = 1 << 29;
  return static_cast<int>(std::clamp(std::round(WindowSeconds() * BasebandRateHz()), 1.0, kLongest));
}

int Geometry::TransformLength() const {
  return 2 * static_cast<int>(std::bit_floor(static_cast<unsigned>(WindowLength())));
}

}  // namespace qelora::tfspectrum
