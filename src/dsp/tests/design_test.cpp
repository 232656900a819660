#include <gtest/gtest.h>

#include <numbers>

#include "dsp/iir/elliptic_functions.h"
#include "dsp/iir/elliptic_prototype.h"
#include "dsp/iir/polynom.h"

namespace qelora::dsp {
namespace {

using Complex = std::complex<double>;

TEST(Polynom, MultipliesReversesAndPrints) {
  EXPECT_EQ(Polynom(-1, 1).Product(Polynom(1, 1)).ToString(), "Polynom { +1.000000x^2-1.000000x^0 }");
  EXPECT_EQ(Polynom(Complex(0, 1), Complex(1, -2)).ToString(), "Polynom { +(1.000000 - 2.000000j)x^1+1.000000jx^0 }");
  EXPECT_EQ(Polynom(1, 2).DividedBy(0).ToString(), "Polynom { 0.000000jx^0 }");
  EXPECT_EQ(Polynom(1, 1).Power(4)[2], 6.0);
  EXPECT_EQ(Polynom(1, 1).Power(-1).Degree(), -1);
  EXPECT_EQ(Polynom().Product(Polynom(1, 2, 3)).Degree(), -1);

  Polynom line(1, 2, 0);
  line.Reverse();
  EXPECT_EQ(line.ToString(), Polynom(2, 1).ToString());
}

TEST(EllipticFunctions, MatchKnownValuesAndInvertEachOther) {
  EXPECT_EQ(EllipticK(0), std::numbers::pi / 2);
  for (const double k : {0.1, std::numbers::sqrt2 / 2, 0.999}) {
    EXPECT_NEAR(EllipticK(k), std::comp_ellint_1(k), 1e-12);
    EXPECT_NEAR(EllipticSn(0.5, k), 1 / std::sqrt(1 + std::sqrt(1 - k * k)), 1e-12);
    EXPECT_NEAR(EllipticCd(0.3, k), EllipticSn(0.7, k), 1e-12);
    const Complex u(0.3, 0.1);
    EXPECT_NEAR(std::abs(EllipticAsnComplex(EllipticSnComplex(u, k), k) - u), 0, 1e-12);
  }
}

TEST(EllipticPrototype, MeetsItsLimitsAtAnOddOrderAndRefusesTooHighAnOrder) {
  for (const bool high_pass : {false, true}) {
    const auto factors = EllipticPrototype(high_pass, {1, 2, 0.1, 50});
    ASSERT_EQ(factors.size(), 3u);
    EXPECT_EQ(factors.back().denominator.Degree(), 1);
    const auto gain_db = [&](double omega) {
      const Complex s(0, high_pass ? 1 / omega : omega);
      const auto at_s = [&](const Polynom& p) { return p[0] + s * (p[1] + s * p[2]); };
      Complex gain = 1;
      for (const auto& [numerator, denominator] : factors) gain *= at_s(numerator) / at_s(denominator);
      return 20 * std::log10(std::abs(gain));
    };
    EXPECT_NEAR(gain_db(1e-6), 0, 1e-6);
    EXPECT_NEAR(gain_db(1), -0.1, 1e-6);
    EXPECT_LT(gain_db(2), -50);
  }
  EXPECT_TRUE(EllipticPrototype(false, {1, 1.001, 0.1, 100}).empty());
}

}  // namespace
}  // namespace qelora::dsp
