#pragma once

#include <cstddef>
#include <span>

namespace qelora::dsp {

/// Replaces each value by the median of the `width` values centred on it; the first and the last
/// value are repeated beyond the ends. An even width is reduced by one. NaN counts as the largest.
void MedianFilter(std::span<float> values, std::size_t width);

}  // namespace qelora::dsp
