#pragma once

#include <complex>
#include <cstddef>
#include <vector>

namespace qelora::analysis {

/// The averaged spectra of two channels at one line or band, and all that follows from them. A quantity whose divisor
/// is zero is zero, and where the spectra are missing all are NaN. The arithmetic is in double precision: a product of
/// two powers need not fit a float.
struct CrossPoint {
  std::complex<double> s12;  ///< X · conj(Y): its phase is positive when channel 2 lags.
  double s11 = 0;
  double s22 = 0;

  double Real() const { return s12.real(); }
  double Imaginary() const { return s12.imag(); }
  double Modulus() const;
  double PhaseDegrees() const;
  /// From 0 to 1; the root of the magnitude-squared coherence.
  double Coherence() const;
  /// The level of what either channel has beside what they share. A single block has none.
  double OwnNoise() const;
  /// The H1 estimate of the response, S12 / S11.
  std::complex<double> Response() const;
  double ResponseModulus() const;
  /// The part of S22 that channel 1 explains.
  double CoherentPower() const;
};

/// The cross spectrum of two channels and their auto spectra, all of one length.
struct CrossSpectrum {
  std::vector<std::complex<float>> s12;
  std::vector<float> s11;
  std::vector<float> s22;

  /// All zeros.
  explicit CrossSpectrum(std::size_t points = 0) : s12(points), s11(points), s22(points) {}

  std::size_t Points() const { return s12.size(); }
  CrossPoint operator[](std::size_t point) const { return {s12[point], s11[point], s22[point]}; }

  /// One quantity at every point: `spectrum.Curve(&CrossPoint::Coherence)`.
  std::vector<float> Curve(double (CrossPoint::*quantity)() const) const;
};

}  // namespace qelora::analysis
