#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <span>

#include "dsp/iir/cascade.h"

// The recursion of `Cascade`, for one channel (`Value` is double) and for several in the lanes of a vector.

namespace qelora::dsp {

/// Memory that has decayed below this is cleared after each chunk. Left alone it would settle
/// among the denormal numbers, on which many processors are a hundred times slower.
inline constexpr double kNegligibleMemory = 1e-100;

inline bool IsNegligible(double delay1, double delay2) {
  return std::abs(delay1) + std::abs(delay2) < kNegligibleMemory;
}

/// Runs up to `kStages` stages in one pass over the samples. A single recursion leaves the processor
/// waiting for its last result; here the other stages fill that time.
template <std::size_t kStages, typename Stage, typename Value>
void RunStages(std::span<Stage> stages, Value* samples, std::size_t count) {
  if constexpr (kStages > 1) {
    if (stages.size() < kStages) return RunStages<kStages - 1>(stages, samples, count);
  }
  std::array<Stage, kStages> local;
  for (std::size_t i = 0; i < kStages; ++i) local[i] = stages[i];
  for (std::size_t n = 0; n < count; ++n) {
    Value x = samples[n];
#pragma GCC unroll 8
    for (auto& [taps, delay1, delay2] : local) {
      const Value y = taps.b0 * x + delay1;
      delay1 = taps.b1 * x + delay2 - taps.a1 * y;
      delay2 = taps.b2 * x - taps.a2 * y;
      x = y;
    }
    samples[n] = x;
  }
  for (std::size_t i = 0; i < kStages; ++i) stages[i] = local[i];
}

}  // namespace qelora::dsp
