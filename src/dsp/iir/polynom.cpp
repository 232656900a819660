#include "dsp/iir/polynom.h"

#include <algorithm>
#include <iomanip>
#include <sstream>

namespace qelora::dsp {
namespace {

void WriteCoefficient(std::ostream& out, Polynom::Complex value) {
  if (value.real() != 0 && value.imag() != 0) {
    out << "+(" << value.real() << (value.imag() > 0 ? " + " : " - ") << std::abs(value.imag()) << "j)";
    return;
  }
  const double part = value.real() + value.imag();
  out << (part > 0 ? "+" : "") << part << (value.real() == 0 ? "j" : "");
}

}  // namespace

Polynom::Complex Polynom::operator[](int power) const {
  return power < std::ssize(coefficients_) ? coefficients_[power] : 0;
}

int Polynom::Degree() const {
  int degree = static_cast<int>(coefficients_.size()) - 1;
  while (degree >= 0 && coefficients_[degree] == 0.0) --degree;
  return degree;
}

void Polynom::Resize(int power) {
  if (power >= std::ssize(coefficients_)) coefficients_.resize(power + 1);
}

void Polynom::Reverse() {
  std::reverse(coefficients_.begin(), coefficients_.begin() + (Degree() + 1));
}

Polynom Polynom::Scaled(Complex factor) const {
  return Product(Polynom(factor));
}

Polynom Polynom::DividedBy(Complex divisor) const {
  if (divisor == 0.0) return Polynom();
  Polynom quotient = *this;
  for (Complex& coefficient : quotient.coefficients_) coefficient /= divisor;
  return quotient;
}

Polynom Polynom::Sum(const Polynom& other) const {
  const int degree = other.Degree();
  Polynom sum = *this;
  sum.Resize(degree);
  for (int i = 0; i <= degree; ++i) sum.coefficients_[i] += other[i];
  return sum;
}

Polynom Polynom::Product(const Polynom& other) const {
  const int degree = Degree();
  const int other_degree = other.Degree();
  Polynom product;
  product.Resize(degree + other_degree);
  for (int i = 0; i <= degree; ++i) {
    for (int k = 0; k <= other_degree; ++k) product.coefficients_[i + k] += coefficients_[i] * other[k];
  }
  return product;
}

Polynom Polynom::Power(int exponent) const {
  Polynom power(exponent < 0 ? 0 : 1);
  for (int i = 0; i < exponent; ++i) power = power.Product(*this);
  return power;
}

std::string Polynom::ToString() const {
  std::ostringstream out;
  out << std::fixed << "Polynom { ";
  for (int power = std::max(Degree(), 0); power >= 0; --power) {
    if (power > 0 && coefficients_[power] == 0.0) continue;
    WriteCoefficient(out, coefficients_[power]);
    out << "x^" << power;
  }
  out << " }";
  return out.str();
}

}  // namespace qelora::dsp
