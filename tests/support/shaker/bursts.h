#pragma once

#include <complex>

#include "dsp/fft.h"
#include "dsp/statistics.h"
#include "support/shaker/pulses.h"

/// Figures of the bursts of a true signal.
namespace qelora::test {

inline std::span<const float> SamplesOf(std::span<const float> signal, const FoundPulse& burst) {
  return signal.subspan(burst.first, burst.last - burst.first);
}

inline double MeanPeak(std::span<const float> signal, const std::vector<FoundPulse>& bursts) {
  double sum = 0;
  for (const FoundPulse& burst : bursts) sum += dsp::MinMax(SamplesOf(signal, burst)).Peak();
  return sum / static_cast<double>(bursts.size());
}

/// The mean power of a bin between two frequencies, in dB of no particular reference. Bursts last under a second.
inline double MeanBandLevel(std::span<const float> signal, const std::vector<FoundPulse>& bursts, double rate_hz,
                            double from_hz, double to_hz) {
  dsp::RealFft fft(static_cast<std::size_t>(rate_hz));
  double power = 0;
  for (const FoundPulse& burst : bursts) {
    std::ranges::fill(fft.Samples(), 0);
    // With the table's delay and ringing.
    std::ranges::copy(signal.subspan(burst.first, burst.last - burst.first + fft.Length() / 20), fft.Samples().begin());
    const auto band = fft.Forward().first(static_cast<std::size_t>(to_hz)).subspan(static_cast<std::size_t>(from_hz));
    for (const std::complex<float> bin : band) power += std::norm(bin);
  }
  return 10 * std::log10(power / (to_hz - from_hz));
}

}  // namespace qelora::test
