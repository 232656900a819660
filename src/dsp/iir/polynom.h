#pragma once

#include <complex>
#include <string>
#include <vector>

namespace qelora::dsp {

/// A polynomial with complex coefficients, in ascending powers.
class Polynom {
 public:
  using Complex = std::complex<double>;

  explicit Polynom(Complex c0 = 0) : coefficients_{c0} {}
  Polynom(Complex c0, Complex c1) : coefficients_{c0, c1} {}
  Polynom(Complex c0, Complex c1, Complex c2) : coefficients_{c0, c1, c2} {}

  /// The coefficient of x^power; zero above the degree.
  Complex operator[](int power) const;

  /// The highest power whose coefficient is not zero; -1 for the zero polynomial.
  int Degree() const;

  /// Makes room for the coefficient of x^power. Never shrinks.
  void Resize(int power);

  /// Turns p(x) into x^degree * p(1/x).
  void Reverse();

  Polynom Scaled(Complex factor) const;

  /// The zero polynomial when `divisor` is zero.
  Polynom DividedBy(Complex divisor) const;

  Polynom Sum(const Polynom& other) const;
  Polynom Product(const Polynom& other) const;

  /// The zero polynomial when `exponent` is negative.
  Polynom Power(int exponent) const;

  /// For diagnostics: "Polynom { -1.000000x^2+3.000000x^1+2.000000x^0 }".
  std::string ToString() const;

 private:
  std::vector<Complex> coefficients_;
};

/// A transfer function.
struct PolynomPair {
  Polynom numerator;
  Polynom denominator;
};

}  // namespace qelora::dsp
