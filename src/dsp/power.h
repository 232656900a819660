#pragma once

#include <complex>
#include <span>

// From the bins of a transform to levels. The output sets the length; an input may be longer, so
// the bin at the Nyquist frequency is dropped by giving no room for it.

namespace qelora::dsp {

/// power = |bins|^2
void Power(std::span<const std::complex<float>> bins, std::span<float> power);

/// cross = x * conj(y)
void CrossPower(std::span<const std::complex<float>> x, std::span<const std::complex<float>> y,
                std::span<std::complex<float>> cross);

/// decibels = 10 log10(max(power, floor)) - 20 log10(reference), to float precision; may work in
/// place. `reference` is an amplitude. With no floor, zero gives minus infinity. NaN stays NaN.
void PowerToDecibels(std::span<const float> power, std::span<float> decibels, double reference = 1, float floor = 0);

}  // namespace qelora::dsp
