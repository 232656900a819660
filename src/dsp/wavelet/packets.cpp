#include "dsp/wavelet/packets.h"

#include <algorithm>
#include <cmath>

namespace qelora::dsp {

void CCustomPacketWaveletview::Rebuild() {
  tree_ = PacketTree(filters(), levels(), NodeLength(0));
}

int CCustomPacketWaveletview::NodeLength(int level) const {
  return requested_length() == kFreeLength || level > levels() ? 0 : block_length() >> level;
}

int CTimePacketWaveletview::SetParams(int wavelet, int levels, bool /*ignored*/, int leaf_length) {
  leaf_length_ = std::max(leaf_length, 1);
  return CCustomPacketWaveletview::SetParams(wavelet, levels, false, kFreeLength) & ~kLengthChanged;
}

void CTimePacketWaveletview::Rebuild() {
  CCustomPacketWaveletview::Rebuild();
  row_.assign(leaf_count(), 0);
}

int CTimePacketWaveletview::NodeLength(int level) const {
  return level > levels() ? 0 : leaf_length_ << (levels() - level);
}

bool CTimePacketWaveletview::Transform(std::span<const float> block) {
  if (std::ssize(block) < NodeLength(0) || !tree_.Decompose(block, PacketTree::History::kCarried)) return false;
  for (int leaf = 0; leaf < leaf_count(); ++leaf) {
    const float value = Leaf(leaf).front();
    row_[leaf] = absolute_values_ ? std::abs(value) : value;
  }
  return true;
}

bool CTimePacketWaveletview::Reset() {
  ReInitStates();
  return levels() > 0;
}

bool COncePacketWaveletview::Transform(std::span<const float> block) {
  const auto length = static_cast<std::size_t>(std::max(requested_length(), 0));
  return tree_.Decompose(block.first(std::min(block.size(), length)), PacketTree::History::kPeriodic);
}

}  // namespace qelora::dsp
