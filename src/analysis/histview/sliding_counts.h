#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "analysis/histview/axis.h"

namespace qelora::histview {

/// How many of the latest samples fell into each column. It remembers so many slots of samples; each new one pushes the
/// oldest out.
class SlidingCounts {
 public:
  SlidingCounts(const Axis& axis, std::size_t slot_length, std::size_t slot_count);

  /// Counts samples up to the end of the present slot, and returns those that are left.
  std::span<const float> Add(std::span<const float> samples);
  /// Whether the last `Add` completed its slot.
  bool IsAtSlotEnd() const { return position_ == 0; }

  const Axis& axis() const { return axis_; }
  std::size_t slot_length() const { return slot_length_; }
  std::span<const std::uint32_t> counts() const { return counts_; }
  /// The sum of the counts.
  std::int64_t total() const { return total_; }

 private:
  const Axis axis_;
  const std::size_t slot_length_;
  /// The column of each sample. A slot takes its memory when it is first filled.
  std::vector<std::vector<std::int32_t>> slots_;
  std::size_t slot_ = 0;
  std::size_t position_ = 0;
  std::vector<std::uint32_t> counts_;
  std::int64_t total_ = 0;
};

}  // namespace qelora::histview
