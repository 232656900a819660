#include "dsp/power.h"

#include <bit>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numbers>

#include "dsp/vectorised.h"

namespace qelora::dsp {
namespace {

using Limits = std::numeric_limits<float>;

/// 10 log10(power) of a positive finite value, without branches or calls so that it vectorises.
float Decibels(float power) {
  constexpr int kMantissaBits = Limits::digits - 1;
  constexpr auto kRootHalfBits = std::bit_cast<std::int32_t>(std::numbers::sqrt2_v<float> / 2);
  constexpr auto kDecibelsPerE = static_cast<float>(10 * std::numbers::log10e);
  constexpr auto kDecibelsPerTwo = static_cast<float>(10 * std::numbers::log10e * std::numbers::ln2);

  // power = mantissa * 2^exponent, with the mantissa between sqrt(1/2) and sqrt(2).
  const bool subnormal = power < Limits::min();
  const auto bits = std::bit_cast<std::int32_t>(power * (subnormal ? 1 << kMantissaBits : 1.0f));
  const std::int32_t shift = (bits - kRootHalfBits) >> kMantissaBits;
  const auto mantissa = std::bit_cast<float>(bits - (shift << kMantissaBits));
  const auto exponent = static_cast<float>(shift - (subnormal ? kMantissaBits : 0));

  // ln(mantissa) = 2 atanh(s); with |s| < 0.172 five terms of the series reach float precision.
  const float s = (mantissa - 1) / (mantissa + 1);
  const float s2 = s * s;
  const float ln = s * (2 + s2 * (2.0f / 3 + s2 * (2.0f / 5 + s2 * (2.0f / 7 + s2 * (2.0f / 9)))));
  return exponent * kDecibelsPerTwo + ln * kDecibelsPerE;
}

}  // namespace

QELORA_VECTORISED void Power(std::span<const std::complex<float>> bins, std::span<float> power) {
  assert(bins.size() >= power.size());
  for (std::size_t i = 0; i < power.size(); ++i) {
    power[i] = bins[i].real() * bins[i].real() + bins[i].imag() * bins[i].imag();
  }
}

QELORA_VECTORISED void CrossPower(std::span<const std::complex<float>> x, std::span<const std::complex<float>> y,
                                  std::span<std::complex<float>> cross) {
  assert(x.size() >= cross.size() && y.size() >= cross.size());
  // Written out: the operator's special care for infinities would keep the loop scalar.
  for (std::size_t i = 0; i < cross.size(); ++i) {
    const float real = x[i].real() * y[i].real() + x[i].imag() * y[i].imag();
    const float imaginary = x[i].imag() * y[i].real() - x[i].real() * y[i].imag();
    cross[i].real(real);
    cross[i].imag(imaginary);
  }
}

QELORA_VECTORISED void PowerToDecibels(std::span<const float> power, std::span<float> decibels, double reference,
                                       float floor) {
  assert(power.size() >= decibels.size());
  const auto reference_db = static_cast<float>(20 * std::log10(reference));
  for (std::size_t i = 0; i < decibels.size(); ++i) {
    const float value = power[i] < floor ? floor : power[i];
    const float level = Decibels(std::abs(value)) - reference_db;
    const float level_or_special = value <= Limits::max() ? level : value;
    decibels[i] = value <= 0 ? -Limits::infinity() : level_or_special;
  }
}

}  // namespace qelora::dsp
