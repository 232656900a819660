#pragma once

#include <cstdint>

#include "server/shared/ring_layout.h"

/// The choices that the spectrum analysers share. The numbers are stored in their settings.
namespace qelora::analysis {

enum class Integration : std::int32_t { kSecondDerivative, kDerivative, kNone, kIntegral, kDoubleIntegral };

/// How often the signal is differentiated; negative for integration.
constexpr int Derivatives(Integration integration) {
  return static_cast<int>(Integration::kNone) - static_cast<int>(integration);
}

enum class Averaging : std::int32_t { kLinear, kExponential };

enum class YScale : std::int32_t { kLinear, kDecibel };

/// Which block lengths are allowed: powers of two, or any. The result for one length is the same.
enum class Transform : std::int32_t { kFast, kDiscrete };

/// A frequency range is a decade of the server's rings.
using server::kDecades;

constexpr double DecadeRate(double full_rate_hz, int decade) {
  return full_rate_hz / server::kDecadeFactors[decade];
}

/// The share of the sampling rate below which the anti-aliasing filters are flat.
inline constexpr double kUsableBand = 0.4;

}  // namespace qelora::analysis
