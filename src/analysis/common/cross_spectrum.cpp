#include "analysis/common/cross_spectrum.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qelora::analysis {

double CrossPoint::Modulus() const {
  return std::sqrt(std::norm(s12));
}

double CrossPoint::PhaseDegrees() const {
  return Modulus() == 0 ? 0 : std::arg(s12) / std::numbers::pi * 180;
}

double CrossPoint::Coherence() const {
  return s11 * s22 == 0 ? 0 : std::sqrt(std::norm(s12) / (s11 * s22));
}

double CrossPoint::OwnNoise() const {
  return std::sqrt(std::max(std::sqrt(s11 * s22) - Modulus(), 0.0));
}

std::complex<double> CrossPoint::Response() const {
  return s11 == 0 ? 0 : s12 / s11;
}

double CrossPoint::ResponseModulus() const {
  return s11 == 0 ? 0 : Modulus() / s11;
}

double CrossPoint::CoherentPower() const {
  return s11 * s22 == 0 ? 0 : std::norm(s12) / s11;
}

std::vector<float> CrossSpectrum::Curve(double (CrossPoint::*quantity)() const) const {
  std::vector<float> curve(Points());
  for (std::size_t point = 0; point < curve.size(); ++point) {
    curve[point] = static_cast<float>(((*this)[point].*quantity)());
  }
  return curve;
}

}  // namespace qelora::analysis
