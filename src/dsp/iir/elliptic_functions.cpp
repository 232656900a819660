#include "dsp/iir/elliptic_functions.h"

#include <cmath>
#include <numbers>
#include <vector>

namespace qelora::dsp {
namespace {

constexpr double kHalfPi = std::numbers::pi / 2;

/// Below this modulus the elliptic functions are the circular ones, to double precision.
constexpr double kNegligibleModulus = 1e-9;

/// The moduli that descend from `k`, down to the first negligible one.
std::vector<double> LandenSequence(double k) {
  std::vector<double> moduli;
  // A modulus of 1 would never descend.
  while (k > kNegligibleModulus && k < 1) {
    k = std::pow(k / (1 + ComplementaryModulus(k)), 2);
    moduli.push_back(k);
  }
  return moduli;
}

/// Turns the value of a circular function into that of its elliptic counterpart of modulus `k`.
template <typename Number>
Number Ascend(Number w, double k) {
  const std::vector<double> moduli = LandenSequence(k);
  for (auto modulus = moduli.rbegin(); modulus != moduli.rend(); ++modulus) {
    w = (1 + *modulus) * w / (1.0 + *modulus * w * w);
  }
  return w;
}

}  // namespace

double ComplementaryModulus(double k) {
  return std::sqrt((1 - k) * (1 + k));
}

double EllipticK(double k) {
  double integral = kHalfPi;
  for (const double modulus : LandenSequence(k)) integral *= 1 + modulus;
  return integral;
}

double EllipticSn(double u, double k) {
  return Ascend(std::sin(u * kHalfPi), k);
}

double EllipticCd(double u, double k) {
  return Ascend(std::cos(u * kHalfPi), k);
}

std::complex<double> EllipticSnComplex(std::complex<double> u, double k) {
  return Ascend(std::sin(u * kHalfPi), k);
}

std::complex<double> EllipticCdComplex(std::complex<double> u, double k) {
  return Ascend(std::cos(u * kHalfPi), k);
}

std::complex<double> EllipticAsnComplex(std::complex<double> w, double k) {
  for (const double modulus : LandenSequence(k)) {
    w = 2.0 * w / ((1.0 + std::sqrt(1.0 - k * k * w * w)) * (1 + modulus));
    k = modulus;
  }
  return std::asin(w) / kHalfPi;
}

}  // namespace qelora::dsp
