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

}  // namespace qelora::dataport
