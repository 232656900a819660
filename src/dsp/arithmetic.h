#pragma once

#include <complex>
#include <span>

// Element-by-element arithmetic. The first span is changed in place and sets the length; a second
// one must be at least as long.

namespace qelora::dsp {

/// values *= factor
void Scale(std::span<float> values, float factor);
void Scale(std::span<std::complex<float>> values, float factor);

/// values += terms
void Add(std::span<float> values, std::span<const float> terms);
void Add(std::span<double> values, std::span<const double> terms);
void Add(std::span<std::complex<float>> values, std::span<const std::complex<float>> terms);

/// values *= factors
void Multiply(std::span<float> values, std::span<const float> factors);
void Multiply(std::span<std::complex<float>> values, std::span<const float> factors);
void Multiply(std::span<std::complex<float>> values, std::span<const std::complex<float>> factors);

/// One step of linear or exponential averaging: average = average * old_weight + next * new_weight.
void Accumulate(std::span<float> average, float old_weight, std::span<const float> next, float new_weight);
void Accumulate(std::span<std::complex<float>> average, float old_weight, std::span<const std::complex<float>> next,
                float new_weight);

/// One step of a max-hold curve: each of `held` becomes the larger of itself and `next`.
void HoldMaximum(std::span<float> held, std::span<const float> next);

/// Raises the values below `floor` to it. NaN stays.
void ClampBelow(std::span<float> values, float floor);
void ClampBelow(std::span<double> values, double floor);

void Square(std::span<float> values);

void SquareRoot(std::span<float> values);
void SquareRoot(std::span<double> values);

}  // namespace qelora::dsp
