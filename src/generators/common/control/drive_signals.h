#pragma once

#include <span>

#include "dsp/fft.h"
#include "dsp/random.h"

/// What the random and the shock programs make their drives with.
namespace qelora::shaker {

/// The largest magnitude.
float PeakMagnitude(std::span<const float> samples);
void ClipTo(std::span<float> samples, float limit);

/// One period of a noise of this RMS value, in the transform's own samples. Its bins have random phases, and each
/// `bins_per_line` of them the next of these relative amplitudes. Zeros when no bin above 0 Hz has an amplitude.
std::span<float> RandomPhaseNoise(dsp::RealFft& fft, std::span<const float> amplitudes, std::size_t bins_per_line,
                                  double rms, dsp::RandomIntegers& random);

}  // namespace qelora::shaker
