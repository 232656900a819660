#pragma once

#include <cstdint>
#include <span>

// Blocks of samples in a channel's rings. `first` counts samples like PhysChanS::WrittenCount, in the ring's decade.

namespace qelora::dataport {

/// Copies samples `first` onward into `data`, which is no longer than the ring, and tells whether one is NaN. Those
/// before number 0 are missing, and read as NaN; those before time zero, where number `time_zero` would be, as zero.
bool ReadRing(std::span<const float> ring, std::int64_t first, std::int64_t time_zero, std::span<float> data);

/// Stores samples `first` onward; `data` is no longer than the ring.
void WriteRing(std::span<float> ring, std::int64_t first, std::span<const float> data);

/// Gives `count` samples from `first` on one value.
void FillRing(std::span<float> ring, std::int64_t first, std::int64_t count, float value);

}  // namespace qelora::dataport
