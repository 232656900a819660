#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace qelora::octavespec {

/// The frequency weightings of sound. The numbers are stored in settings.
enum class Weighting : std::int32_t { kLinear, kA, kB, kC, kD };

/// The weighting of the weighted level: A when the user has chosen none.
constexpr Weighting OfWeightedLevel(Weighting chosen) {
  return chosen == Weighting::kLinear ? Weighting::kA : chosen;
}

/// The letter of `OfWeightedLevel`.
constexpr char LetterOf(Weighting chosen) {
  return "AABCD"[static_cast<int>(chosen)];
}

/// The weighting in dB at rising frequencies: the standard's table of third octaves, straight between its rows on a
/// logarithmic axis, and -90 dB outside 10 Hz to 20 kHz.
std::vector<float> WeightingDecibels(Weighting weighting, std::span<const double> frequencies_hz);

}  // namespace qelora::octavespec
