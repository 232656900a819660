#pragma once

#include <complex>

// Jacobi's elliptic functions, by descending Landen transformations. `k` is the modulus, from 0 up
// to but not including 1; `u` is counted in quarter periods K(k).

namespace qelora::dsp {

/// The complementary modulus sqrt(1 - k^2).
double ComplementaryModulus(double k);

/// The complete elliptic integral of the first kind.
double EllipticK(double k);

double EllipticSn(double u, double k);
double EllipticCd(double u, double k);
std::complex<double> EllipticSnComplex(std::complex<double> u, double k);
std::complex<double> EllipticCdComplex(std::complex<double> u, double k);

/// The u for which EllipticSnComplex(u, k) is `w`.
std::complex<double> EllipticAsnComplex(std::complex<double> w, double k);

}  // namespace qelora::dsp
