#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace qelora::server {

/// The mapping that holds every channel's rings of float32 samples.
inline constexpr char kRingMappingName[] = "MySharedData";
inline constexpr std::size_t kRingMappingBytes = 358'000'000;

inline constexpr int kMaxChannels = 271;

/// Decade d holds the channel at a 10^d-th of its rate.
inline constexpr int kDecades = 5;
inline constexpr std::array<std::int32_t, kDecades> kDecadeFactors = {1, 10, 100, 1000, 10000};
inline constexpr std::array<std::int32_t, kDecades> kRingSizes = {250'000, 50'000, 20'000, 5'000, 5'000};
inline constexpr std::array<std::int32_t, kDecades> kRingStartsInBlock = {0, 250'000, 300'000, 320'000, 325'000};
inline constexpr std::int32_t kRingBlockSamples = 330'000;
static_assert(kRingStartsInBlock.back() + kRingSizes.back() == kRingBlockSamples);
static_assert(sizeof(float) * kRingBlockSamples * kMaxChannels <= kRingMappingBytes);

/// From so many samples of all channels on, fetching each page of memory at its first use could make a ring overrun.
inline constexpr double kFastSamplesPerS = 2'000'000;

/// A checked read takes at most this share of a ring, which leaves the writer room meanwhile.
inline constexpr double kReadableRingShare = 0.9;

/// Readers of decades 1 to 4 stay this many of that decade's samples behind, where the decimator has surely been.
inline constexpr int kDecadeLagSamples = 20;

/// Where ring block `block` keeps a decade, in samples from the start of the mapping. A block belongs to a channel's
/// identity and not to its index, so only the server lays rings out with this; readers ask the channel's descriptor.
constexpr std::int32_t RingOffsetInMapping(int block, int decade) {
  return block * kRingBlockSamples + kRingStartsInBlock[decade];
}

/// Where a ring keeps sample number `count` of its decade. Readers find samples by this rule alone.
constexpr std::int32_t RingPosition(std::int64_t count, std::int32_t ring_size) {
  const auto position = static_cast<std::int32_t>(count % ring_size);
  return position < 0 ? position + ring_size : position;
}

}  // namespace qelora::server
