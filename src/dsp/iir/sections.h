#pragma once

#include "dsp/iir/cascade.h"
#include "dsp/iir/polynom.h"

// The building blocks of the designs. A `corner` is a frequency divided by the sampling frequency.

namespace qelora::dsp {

/// The quality factor of a maximally flat second-order section.
inline constexpr double kButterworthQ = 0.7071067811865476;

/// Whether a section with this corner is stable: it lies above 0 and below the Nyquist frequency.
constexpr bool IsRealisable(double corner) {
  return corner > 0 && corner < 0.5;
}

/// The analogue frequency that the bilinear transform maps to `corner`: tan(pi * corner).
double Prewarp(double corner);

/// The digital counterpart of a transfer function in s, with 1 rad/s mapped exactly to `corner`.
/// The result is in powers of 1/z, and its denominator starts with 1.
PolynomPair BilinearTransform(const PolynomPair& analog, double corner);

/// BilinearTransform() of a real function of first or second order, multiplied by `gain`.
Biquad DigitalSection(const PolynomPair& analog, double corner, double gain = 1);

/// 1 + s / (q * omega) + (s / omega)^2
Polynom Resonance(double q, double omega = 1);

Biquad LowPassSection(double corner, double q, double gain = 1);
Biquad HighPassSection(double corner, double q, double gain = 1);

}  // namespace qelora::dsp
