#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "formats/time_code.h"

namespace qelora::autolog {

/// The time codes of a recording as its signal files carry them: strings in the lowest bits of the samples.
class TimeCodeStrings {
 public:
  /// Codes come in the order of their frames. One that finds the string before it, or the pause that readers need
  /// behind that, not over yet is left out.
  void Add(std::int64_t frame, const formats::TimeCodePacket& packet);

  /// Sets the lowest bit of each frame from `first_frame` on, and forgets the strings that are over by then.
  void Paint(std::int64_t first_frame, std::span<std::uint32_t> bits);

  /// Counts the frames from this one on, which begins the next part of the recording.
  void BeginPart(std::int64_t frame);

 private:
  struct String {
    std::int64_t frame;
    std::uint64_t bits;  ///< The first frame's is the lowest.
  };

  std::vector<String> strings_;
  std::int64_t free_from_ = 0;
};

}  // namespace qelora::autolog
