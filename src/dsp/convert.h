#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Changes of sample type and layout. `out` must have room for all that is written.

namespace qelora::dsp {

/// Raw samples in physical units: out = raw * gain - offset. The float form may work in place.
void Convert(std::span<const std::int16_t> raw, std::span<float> out, float gain = 1, float offset = 0);
void Convert(std::span<const std::int32_t> raw, std::span<float> out, float gain = 1, float offset = 0);
void Convert(std::span<const float> raw, std::span<float> out, float gain, float offset);

/// The same values in the other precision.
void Convert(std::span<const float> in, std::span<double> out);
void Convert(std::span<const double> in, std::span<float> out);

/// Copies every `stride`-th sample, starting with sample `first`: one channel of interleaved
/// frames. Returns how many were written.
std::size_t Deinterleave(std::span<const std::int16_t> in, std::size_t first, std::size_t stride,
                         std::span<std::int16_t> out);
std::size_t Deinterleave(std::span<const std::int32_t> in, std::size_t first, std::size_t stride,
                         std::span<std::int32_t> out);
std::size_t Deinterleave(std::span<const float> in, std::size_t first, std::size_t stride, std::span<float> out);

}  // namespace qelora::dsp
