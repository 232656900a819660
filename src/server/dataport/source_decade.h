#pragma once

#include <algorithm>
#include <cmath>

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

}  // namespace qelora::dataport
