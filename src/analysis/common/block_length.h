#pragma once

#include <vector>

#include "analysis/common/options.h"

namespace qelora::analysis {

/// The finest frequency resolution that can be chosen.
inline constexpr double kFinestResolutionHz = 0.0001;

/// The longest block that a decade's ring is sure to deliver: half of it.
constexpr int LongestBlock(int decade) {
  return server::kRingSizes[decade] / 2;
}

/// The block lengths that a narrow-band analyser may use on one frequency range.
struct LengthRules {
  Transform transform = Transform::kDiscrete;
  /// `LongestBlock`, or the program's own limit where that is less.
  int longest = 0;

  /// The allowed length for a wanted one, which may be any number: it is brought within the limits and cut to a whole
  /// number or, for the fast transform, to a power of two.
  int Fit(double wanted) const;
  /// The allowed length for a resolution at this rate.
  int ForResolution(double resolution_hz, double rate_hz) const;
  /// The lengths that a parameters dialog offers, rising.
  std::vector<int> Offered(double rate_hz) const;
};

}  // namespace qelora::analysis
