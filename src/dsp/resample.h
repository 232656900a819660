#pragma once

#include <span>

namespace qelora::dsp {

/// How many samples of the signal `Resample` needs before the first place, and after the last.
int ResampleReach(double step);

/// Takes the signal between its samples: at `offset`, counted from its first one, and then after every `step`. What the
/// new samples cannot hold is filtered out: a tone is right within 0.1 % up to 0.35 of the lower rate and within 0.5 %
/// up to 0.4, and 50 dB down from 0.6. A straight line stays one.
void Resample(std::span<const float> signal, double offset, double step, std::span<float> samples);

}  // namespace qelora::dsp
