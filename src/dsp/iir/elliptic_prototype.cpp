#include "dsp/iir/elliptic_prototype.h"

#include <cmath>

#include "dsp/iir/elliptic_functions.h"

namespace qelora::dsp {
namespace {

constexpr int kHighestOrder = 20;
constexpr std::complex<double> kJ{0, 1};

double RippleFactor(double decibels) {
  return std::sqrt(std::pow(10, decibels / 10) - 1);
}

double PeriodRatio(double k) {
  return EllipticK(ComplementaryModulus(k)) / EllipticK(k);
}

/// Where the zeros and poles of factor `pair` lie, in quarter periods.
double PairPosition(int pair, int order) {
  return (2.0 * pair + 1) / order;
}

/// The ratio of the edges that a whole order reaches: a little steeper than was asked for.
double Selectivity(int order, double discrimination) {
  const double complement = ComplementaryModulus(discrimination);
  double product = std::pow(complement, order);
  for (int pair = 0; pair < order / 2; ++pair) {
    product *= std::pow(EllipticSn(PairPosition(pair, order), complement), 4);
  }
  return ComplementaryModulus(product);
}

/// (1 - s / root) (1 - s / conj(root))
Polynom ConjugateRoots(std::complex<double> root) {
  return Polynom(std::norm(root), -2 * root.real(), 1).DividedBy(std::norm(root));
}

/// Replaces s by 1/s.
void MirrorFrequencies(PolynomPair& factor) {
  const int missing_zeros = factor.denominator.Degree() - factor.numerator.Degree();
  factor.numerator.Reverse();
  factor.denominator.Reverse();
  factor.numerator = factor.numerator.Product(Polynom(0, 1).Power(missing_zeros));
}

}  // namespace

std::vector<PolynomPair> EllipticPrototype(bool high_pass, const EllipticLimits& limits) {
  const double ripple = RippleFactor(limits.ripple_db);
  const double discrimination = ripple / RippleFactor(limits.attenuation_db);
  const double exact_order = PeriodRatio(discrimination) / PeriodRatio(limits.pass_edge / limits.stop_edge);
  if (!(exact_order < kHighestOrder)) return {};
  const int order = static_cast<int>(exact_order) + 1;

  const double k = Selectivity(order, discrimination);
  const auto pole_offset = EllipticAsnComplex(kJ / ripple, discrimination) / static_cast<double>(order);
  std::vector<PolynomPair> factors;
  for (int pair = 0; pair < order / 2; ++pair) {
    const double u = PairPosition(pair, order);
    factors.push_back(
        {ConjugateRoots(kJ / (k * EllipticCd(u, k))), ConjugateRoots(kJ * EllipticCdComplex(u - pole_offset, k))});
  }
  if (order % 2 == 1) {
    const double pole = (kJ * EllipticSnComplex(pole_offset, k)).real();
    factors.push_back({Polynom(1), Polynom(1, -1 / pole)});
  } else {
    // An even order starts at the bottom of its ripple.
    factors.front().numerator = factors.front().numerator.DividedBy(std::hypot(1, ripple));
  }
  if (high_pass) {
    for (PolynomPair& factor : factors) MirrorFrequencies(factor);
  }
  return factors;
}

}  // namespace qelora::dsp
