#pragma once

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

namespace qelora::test {

/// A stretch of a true signal that stands out of the silence.
struct FoundPulse {
  double StartSeconds(double rate_hz) const { return static_cast<double>(first) / rate_hz; }
  double LengthSeconds(double rate_hz) const { return static_cast<double>(last - first) / rate_hz; }

  std::size_t first;
  std::size_t last;
  std::size_t peak_place;
  float peak;  ///< With its sign.
};

/// The stretches whose magnitude exceeds the threshold, with at least `least_gap` quiet samples between them.
inline std::vector<FoundPulse> FindPulses(std::span<const float> signal, float threshold, std::size_t least_gap) {
  std::vector<FoundPulse> pulses;
  for (std::size_t i = 0; i < signal.size(); ++i) {
    if (std::abs(signal[i]) <= threshold) continue;
    if (pulses.empty() || i - pulses.back().last > least_gap) pulses.push_back({i, i, i, signal[i]});
    FoundPulse& pulse = pulses.back();
    pulse.last = i;
    if (std::abs(signal[i]) > std::abs(pulse.peak)) pulse = {pulse.first, i, i, signal[i]};
  }
  return pulses;
}

/// How a pulse of a true signal compares with the required window, at the shift where they agree best.
struct PulseMatch {
  double largest_error;
  /// The measured area over the required one, where the required pulse is above 0 around its middle.
  double velocity_ratio;
};

inline PulseMatch MatchPulse(std::span<const float> signal, const FoundPulse& pulse, std::span<const float> required) {
  constexpr int kMostShift = 25;
  const std::size_t middle = required.size() / 2;
  PulseMatch best{INFINITY, 0};
  for (int shift = -kMostShift; shift <= kMostShift; ++shift) {
    const std::span<const float> heard = signal.subspan((pulse.first + pulse.last) / 2 - middle + shift);
    double error = 0;
    for (std::size_t i = 0; i < required.size(); ++i) error = std::max<double>(error, std::abs(heard[i] - required[i]));
    if (error >= best.largest_error) continue;
    double heard_area = 0;
    double required_area = 0;
    std::size_t i = middle;
    while (required[i - 1] > 0) --i;
    for (; required[i] > 0; ++i) {
      heard_area += heard[i];
      required_area += required[i];
    }
    best = {error, heard_area / required_area};
  }
  return best;
}

}  // namespace qelora::test
