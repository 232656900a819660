#pragma once

#include <algorithm>
#include <cstdint>

#include "qxadc/device_info.h"

namespace qelora::drivers {

/// A size as it starts, and what a caller may make of it.
struct Size {
  std::uint32_t start = 0;
  std::uint32_t least = 0;
  std::uint32_t most = 0;

  static constexpr Size Fixed(std::uint32_t value) { return {value, value, value}; }
  constexpr std::uint32_t Hold(std::uint32_t wanted) const { return std::clamp(wanted, least, most); }
};

/// One direction's ring and transfers.
struct StreamSizes {
  std::int32_t ring_words = 0;  ///< 0 for a side that the family lacks.
  Size transfer_blocks;
  Size block_words;
};

/// Gives a block the sizes that a module starts with.
void SetSizes(const StreamSizes& adc, const StreamSizes& dac, qxadc::DeviceInfoBlock& block);

}  // namespace qelora::drivers
