#pragma once

#include <algorithm>
#include <cstddef>
#include <deque>
#include <span>

#include "dsp/statistics.h"

namespace qelora::encoder {

/// The levels between which phase A has swung in the last ten blocks, which are a second. One block of a slow shaft
/// holds only a part of the swing, and between the levels of that part each pulse would have many edges.
class RecentLevels {
 public:
  void Forget() { blocks_.clear(); }

  dsp::Extremes<float> Take(std::span<const float> block) {
    constexpr std::size_t kBlocks = 10;
    if (blocks_.size() == kBlocks) blocks_.pop_front();
    blocks_.push_back(dsp::MinMax(block));
    dsp::Extremes<float> levels = blocks_.back();
    for (const auto& [min, max] : blocks_) levels = {std::min(levels.min, min), std::max(levels.max, max)};
    return levels;
  }

 private:
  std::deque<dsp::Extremes<float>> blocks_;
};

}  // namespace qelora::encoder
