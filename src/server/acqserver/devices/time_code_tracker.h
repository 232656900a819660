#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "formats/time_code.h"

namespace qelora::acqserver {

/// A time code and where it stood.
struct TimeMark {
  std::int64_t word = 0;    ///< The packet's first word, counted from the first that was fed.
  std::int32_t time_s = 0;  ///< Since 1970.
};

/// Finds time codes in a stream of 32-bit samples, however it is cut into pieces.
class TimeCodeTracker {
 public:
  /// The last packet that these words complete.
  std::optional<TimeMark> Feed(std::span<const std::int32_t> words);

 private:
  std::int64_t words_fed_ = 0;
  /// The newest words since a start bit; none while no packet is pending.
  std::array<std::int32_t, formats::kTimeCodePacketWords> window_{};
  std::size_t window_size_ = 0;
};

}  // namespace qelora::acqserver
