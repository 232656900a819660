#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <span>
#include <tuple>
#include <vector>

#include "support/process.h"
#include "support/rig.h"

/// The outside judge of random tests.
namespace qelora::test {

inline constexpr double kWelchSpacingHz = 25'000.0 / 4096;

/// scipy's estimate for samples at 25 kHz, by Hann windows of 4096 points.
inline std::vector<double> WelchDensity(std::span<const float> samples) {
  return PythonNumbers(R"(
import sys, numpy as np, scipy.signal
print(*scipy.signal.welch(np.fromfile(sys.argv[1], np.float32).astype(float), 25000, 'hann', 4096)[1]))",
                       {WriteSamples("welch", samples)});
}

/// Whether from 40 to 1950 Hz each line is within 1.5 dB of a flat density, the RMS of those errors below 0.5 dB, and
/// the RMS of the band within 3 %. Lines from `gap_from_hz` to `gap_to_hz` are passed over.
inline testing::AssertionResult IsInTolerance(const std::vector<double>& density, double wanted, double gap_from_hz = 0,
                                              double gap_to_hz = 0) {
  double worst_db = 0, worst_hz = 0, squares = 0, power = 0, lines = 0;
  for (std::size_t line = 0; line < density.size(); ++line) {
    const double hz = static_cast<double>(line) * kWelchSpacingHz;
    if (hz < 40 || hz > 1950 || (hz >= gap_from_hz && hz <= gap_to_hz)) continue;
    const double error_db = 10 * std::log10(density[line] / wanted);
    if (std::abs(error_db) > std::abs(worst_db)) std::tie(worst_db, worst_hz) = std::pair(error_db, hz);
    squares += error_db * error_db;
    power += density[line] / wanted;
    ++lines;
  }
  const double scatter_db = std::sqrt(squares / lines);
  const double rms_ratio = std::sqrt(power / lines);
  return testing::AssertionResult(std::abs(worst_db) <= 1.5 && scatter_db < 0.5 && std::abs(rms_ratio - 1) <= 0.03)
         << worst_db << " dB at " << worst_hz << " Hz, scatter " << scatter_db << " dB, RMS x " << rms_ratio;
}

}  // namespace qelora::test
