#pragma once

#include <span>
#include <vector>

#include "analysis/common/options.h"
#include "dsp/fft.h"

/// What is done to one revolution of a signal.
namespace qelora::syncaverage {

/// The points of a revolution, whatever the speed.
inline constexpr int kPeriodPoints = 8192;
inline constexpr double kPeriodDegrees = 360;

/// Stretches by holding each sample, or shrinks by taking the largest of each group. The first point is the first
/// sample. Nothing happens when either span is empty.
void ResampleBlock(std::span<const float> source, std::span<float> points);

/// Differences of neighbours, or running sums without the mean. Neither is scaled by the step.
void IntegrateDifferentiate(analysis::Integration integration, std::span<float> period);

/// The RMS values of the orders from 1 to `count`, of a period that is as long as `transform`.
std::vector<float> HarmonicLevels(std::span<const float> period, int count, dsp::RealFft& transform);

/// RMS values in decibels. An order without power reads 0 dB.
std::vector<float> InDecibels(std::span<const float> levels, float reference);

}  // namespace qelora::syncaverage
