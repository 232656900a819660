#include "analysis/histview/sliding_counts.h"

#include <algorithm>

namespace qelora::histview {

SlidingCounts::SlidingCounts(const Axis& axis, std::size_t slot_length, std::size_t slot_count)
    : axis_(axis), slot_length_(slot_length), slots_(slot_count), counts_(axis.columns) {}

std::span<const float> SlidingCounts::Add(std::span<const float> samples) {
  std::vector<std::int32_t>& slot = slots_[slot_];
  slot.reserve(slot_length_);
  const std::size_t taken = std::min(samples.size(), slot_length_ - position_);
  for (const float sample : samples.first(taken)) {
    const int column = axis_.ColumnOf(sample);
    ++counts_[column];
    if (position_ < slot.size()) {
      --counts_[slot[position_]];
      slot[position_] = column;
    } else {
      slot.push_back(column);
      ++total_;
    }
    ++position_;
  }
  if (position_ == slot_length_) {
    position_ = 0;
    slot_ = (slot_ + 1) % slots_.size();
  }
  return samples.subspan(taken);
}

}  // namespace qelora::histview
