#include "dsp/iir/sections.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qelora::dsp {

double Prewarp(double corner) {
  return std::tan(std::numbers::pi * corner);
}

PolynomPair BilinearTransform(const PolynomPair& analog, double corner) {
  // s = (1 - 1/z) / (T (1 + 1/z)); both polynomials are multiplied by that divisor's n-th power.
  const int order = std::max(analog.numerator.Degree(), analog.denominator.Degree());
  const double warped = Prewarp(corner);
  Polynom numerator;
  Polynom denominator;
  for (int k = 0; k <= order; ++k) {
    const Polynom term = Polynom(1, -1).Power(k).Product(Polynom(warped, warped).Power(order - k));
    numerator = numerator.Sum(term.Scaled(analog.numerator[k].real()));
    denominator = denominator.Sum(term.Scaled(analog.denominator[k].real()));
  }
  return {numerator.DividedBy(denominator[0]), denominator.DividedBy(denominator[0])};
}

Biquad DigitalSection(const PolynomPair& analog, double corner, double gain) {
  const auto [b, a] = BilinearTransform(analog, corner);
  return {gain * b[0].real(), gain * b[1].real(), gain * b[2].real(), a[1].real(), a[2].real()};
}

Polynom Resonance(double q, double omega) {
  return {1, 1 / (q * omega), 1 / (omega * omega)};
}

Biquad LowPassSection(double corner, double q, double gain) {
  return DigitalSection({Polynom(1), Resonance(q)}, corner, gain);
}

Biquad HighPassSection(double corner, double q, double gain) {
  return DigitalSection({Polynom(0, 0, 1), Resonance(q)}, corner, gain);
}

}  // namespace qelora::dsp
