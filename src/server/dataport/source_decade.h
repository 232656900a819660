#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <span>

#include "server/shared/ring_layout.h"

namespace qelora::dataport {

/// The decade from which `GetDatawFreq` reads a channel that is `ratio` times as fast as the rate asked for.
inline int SourceDecade(float ratio) {
  constexpr double kRoundingAllowance = 0.001;
  const double decades_down = ratio >= 10 ? std::log10(ratio) + kRoundingAllowance : 0;
  return static_cast<int>(std::min<double>(decades_down, server::kDecades - 1));
}

/// By so many full-rate samples the signal in a block of this decade ends before the time that names the block.
inline double DecadeDelay(int decade) {
  // A decimated sample is stored at the start of its filter's window, so many input samples before the middle.
  constexpr double kFilterLead = 86;
  double delay = decade > 0 ? server::kDecadeLagSamples * server::kDecadeFactors[decade] : 0;
  for (int input = 0; input < decade; ++input) delay -= kFilterLead * server::kDecadeFactors[input];
  return delay;
}

/// Takes the signal at `offset`, and then every `step` samples.
inline void Interpolate(std::span<const float> signal, double offset, double step, std::span<float> samples) {
  const std::size_t last = signal.size() - 1;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    const double place = offset + static_cast<double>(i) * step;
    const std::size_t left = std::min(static_cast<std::size_t>(place), last);
    samples[i] = std::lerp(signal[left], signal[std::min(left + 1, last)], static_cast<float>(place - left));
  }
}

}  // namespace qelora::dataport
