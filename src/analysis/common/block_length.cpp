#include "analysis/common/block_length.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace qelora::analysis {
namespace {

constexpr int kShortestFast = 128;
constexpr int kShortestDiscrete = 100;

/// Those that give round resolutions at round rates.
constexpr int kDiscreteLengths[] = {100,   125,   200,   250,    400,    500,    800,   1000,  1250,
                                    2000,  2500,  4000,  5000,   8000,   10000,  12500, 20000, 25000,
                                    40000, 50000, 80000, 100000, 125000, 200000, 250000};

/// A quotient that misses a whole number only by rounding counts as that number.
constexpr double kRoundingSlack = 1 + 1e-9;

}  // namespace

int LengthRules::Fit(double wanted) const {
  const bool fast = transform == Transform::kFast;
  const double shortest = fast ? kShortestFast : kShortestDiscrete;
  const double length = std::fmax(shortest, std::fmin(wanted, longest));
  if (!fast) return static_cast<int>(length * kRoundingSlack);
  return static_cast<int>(std::bit_floor(static_cast<unsigned>(std::lround(length))));
}

int LengthRules::ForResolution(double resolution_hz, double rate_hz) const {
  return Fit(rate_hz / std::max(resolution_hz, kFinestResolutionHz));
}

std::vector<int> LengthRules::Offered(double rate_hz) const {
  std::vector<int> lengths;
  if (transform == Transform::kFast) {
    for (int length = kShortestFast; length <= longest; length *= 2) lengths.push_back(length);
  } else {
    for (const int length : kDiscreteLengths) {
      if (length <= longest && rate_hz / length * kRoundingSlack >= kFinestResolutionHz) lengths.push_back(length);
    }
  }
  return lengths;
}

}  // namespace qelora::analysis
