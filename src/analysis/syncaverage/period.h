#pragma once

#include <span>
#include <vector>

#include "dsp/fft.h"

/// What is done to one revolution of a signal.
namespace qelora::syncaverage {

/// The points of a revolution, whatever the speed.
inline constexpr int kPeriodPoints = 8192;
inline constexpr double kPeriodDegrees = 360;

/// Each point is the mean of the samples over its share of the time, as they are held. So all count alike, and no noise
/// of a derivative gets into the low orders. Neither span is empty.
void ResampleBlock(std::span<const float> source, std::span<float> points);

/// The slopes of the straight lines from each sample to the next, which are one fewer.
void Differentiate(std::vector<float>& samples, double rate_hz);
/// The integral whose mean is 0, of a period whose points are so far apart.
void Integrate(std::span<float> period, double step_s);

/// The RMS values of the orders from 1 to `count`, of a period that is as long as `transform`.
std::vector<float> HarmonicLevels(std::span<const float> period, int count, dsp::RealFft& transform);

/// RMS values in decibels. An order without power reads 0 dB.
std::vector<float> InDecibels(std::span<const float> levels, float reference);

}  // namespace qelora::syncaverage
