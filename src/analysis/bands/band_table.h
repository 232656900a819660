#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qelora::analysis {

/// The numbers are stored in settings.
enum class BandFraction : std::int32_t { kOctave, kThird, kTwelfth, kTwentyFourth };

/// Whose bands they are. The two analysers differ a little in labels, filter files and the hop of their windows.
enum class BandUse { kSpectrum, kCrossSpectrum };

/// At exactly this rate the octave bands run from 1 Hz, and so fall into the decades differently.
inline constexpr double kFastRateHz = 250'000;

/// 1, 3, 12 or 24.
int BandsPerOctave(BandFraction fraction);

/// 17, 51, 200 or 400: five decades.
int BandCount(BandFraction fraction);

/// The labels of the bands, rising, and one more that closes the X axis. Octaves and thirds have their nominal centres;
/// finer bands have the frequency at which they are measured, which is their lower edge.
std::vector<double> BandFrequencies(BandFraction fraction, double rate_hz, BandUse use);

/// What differentiating a signal so many times makes of the power at each frequency: ω² for each time. A negative
/// number integrates.
std::vector<float> PowerFactors(std::span<const double> frequencies_hz, int derivatives);

}  // namespace qelora::analysis
