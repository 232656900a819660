#include "analysis/bands/decade_blocks.h"

namespace qelora::analysis {

DecadeBlocks::DecadeBlocks(const std::array<int, kCount>& lengths, int slack) : slack_(slack) {
  for (int decade = 0; decade < kCount; ++decade) samples_[decade].resize(lengths[decade] + slack);
}

std::span<float> DecadeBlocks::operator[](int decade) {
  return {samples_[decade].begin(), samples_[decade].end() - slack_};
}

std::span<const float> DecadeBlocks::operator[](int decade) const {
  return {samples_[decade].begin(), samples_[decade].end() - slack_};
}

}  // namespace qelora::analysis
