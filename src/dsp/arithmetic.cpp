#include "dsp/arithmetic.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <functional>

#include "dsp/vectorised.h"

namespace qelora::dsp {
namespace {

template <typename Value, typename Other, typename Operation>
void Combine(std::span<Value> values, std::span<const Other> others, Operation operation) {
  assert(others.size() >= values.size());
  std::transform(values.begin(), values.end(), others.begin(), values.begin(), operation);
}

}  // namespace

QELORA_VECTORISED void Scale(std::span<float> values, float factor) {
  for (float& value : values) value *= factor;
}

QELORA_VECTORISED void Scale(std::span<std::complex<float>> values, float factor) {
  for (std::complex<float>& value : values) value *= factor;
}

QELORA_VECTORISED void Add(std::span<float> values, std::span<const float> terms) {
  Combine(values, terms, std::plus{});
}

QELORA_VECTORISED void Add(std::span<double> values, std::span<const double> terms) {
  Combine(values, terms, std::plus{});
}

QELORA_VECTORISED void Add(std::span<std::complex<float>> values, std::span<const std::complex<float>> terms) {
  Combine(values, terms, std::plus{});
}

QELORA_VECTORISED void Multiply(std::span<float> values, std::span<const float> factors) {
  Combine(values, factors, std::multiplies{});
}

QELORA_VECTORISED void Multiply(std::span<std::complex<float>> values, std::span<const float> factors) {
  Combine(values, factors, [](const std::complex<float>& value, float factor) {
    return std::complex(value.real() * factor, value.imag() * factor);
  });
}

QELORA_VECTORISED void Multiply(std::span<std::complex<float>> values, std::span<const std::complex<float>> factors) {
  // The library's product looks for infinities, which keeps it from being vectorised.
  Combine(values, factors, [](const std::complex<float>& a, const std::complex<float>& b) {
    return std::complex(a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real());
  });
}

QELORA_VECTORISED void Accumulate(std::span<float> average, float old_weight, std::span<const float> next,
                                  float new_weight) {
  Combine(average, next, [=](float old, float value) { return old * old_weight + value * new_weight; });
}

void Accumulate(std::span<std::complex<float>> average, float old_weight, std::span<const std::complex<float>> next,
                float new_weight) {
  // The language guarantees that complex numbers are stored as pairs of their parts.
  Accumulate({reinterpret_cast<float*>(average.data()), 2 * average.size()}, old_weight,
             {reinterpret_cast<const float*>(next.data()), 2 * next.size()}, new_weight);
}

QELORA_VECTORISED void HoldMaximum(std::span<float> held, std::span<const float> next) {
  Combine(held, next, [](float old, float value) { return std::max(old, value); });
}

QELORA_VECTORISED void ClampBelow(std::span<float> values, float floor) {
  for (float& value : values) value = value < floor ? floor : value;
}

QELORA_VECTORISED void ClampBelow(std::span<double> values, double floor) {
  for (double& value : values) value = value < floor ? floor : value;
}

QELORA_VECTORISED void Square(std::span<float> values) {
  for (float& value : values) value *= value;
}

QELORA_VECTORISED void SquareRoot(std::span<float> values) {
  for (float& value : values) value = std::sqrt(value);
}

QELORA_VECTORISED void SquareRoot(std::span<double> values) {
  for (double& value : values) value = std::sqrt(value);
}

}  // namespace qelora::dsp
