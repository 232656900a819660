#pragma once

#include <QString>
#include <span>
#include <vector>

#include "dsp/random.h"

/// What both shock programs do to drives and records.
namespace qelora::shaker {

/// The largest magnitude.
float PeakMagnitude(std::span<const float> samples);
void SubtractOffset(std::span<float> samples, double offset);
void ClipTo(std::span<float> samples, float limit);

/// One period of a noise of this RMS value, whose bins from the first on have these relative amplitudes and random
/// phases. Zeros when no bin above 0 Hz has an amplitude.
std::vector<float> RandomPhaseNoise(std::size_t length, std::span<const float> amplitudes, double rms,
                                    dsp::RandomIntegers& random);

struct PeakMotion {
  float velocity_mm_s = 0;
  float displacement_mm = 0;
};

/// Of a record of acceleration in `unit`, without its offset.
PeakMotion ComputeVelocityDisplacement(std::span<const float> record, double rate_hz, const QString& unit);

}  // namespace qelora::shaker
