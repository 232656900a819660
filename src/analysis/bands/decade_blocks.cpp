#include "analysis/bands/decade_blocks.h"

#include <algorithm>
#include <cmath>

#include "server/dataport/dataport.h"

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

bool DecadeBlocks::Read(dataport::CDataportCtrl& port, int channel, double end_s) {
  for (int decade = 0; decade < kCount; ++decade) {
    const std::span<float> block = (*this)[decade];
    const int result = port.GetData(channel, decade, end_s, block);
    if (result < 0) return false;
    if (result == dataport::ReadCode::kHasNan) {
      std::ranges::replace_if(
          block, [](float sample) { return std::isnan(sample); }, 0.0f);
    }
  }
  return true;
}

}  // namespace qelora::analysis
