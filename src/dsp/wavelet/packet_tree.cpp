#include "dsp/wavelet/packet_tree.h"

#include <algorithm>

#include "dsp/decimator.h"

namespace qelora::dsp {

PacketTree::PacketTree(const WaveletFilters& filters, int levels, std::size_t block_length)
    : reversed_low_(filters.decomposition_low.rbegin(), filters.decomposition_low.rend()),
      reversed_high_(filters.decomposition_high.rbegin(), filters.decomposition_high.rend()) {
  if (reversed_low_.empty()) return;
  for (int level = 0; level <= levels; ++level) {
    const std::size_t history = level < levels ? reversed_low_.size() - 2 : 0;
    const std::size_t length = block_length >> level;
    levels_.push_back({history, length, std::vector<float>((history + length) << level)});
  }
}

bool PacketTree::Decompose(std::span<const float> block, History history) {
  if (levels_.empty()) return false;
  const auto too_short = [=](const Level& level) {
    return level.length <= (history == History::kPeriodic ? level.history : 0);
  };
  if (std::ranges::any_of(levels_, too_short)) return false;

  const std::span root = levels_.front().Samples(0);
  std::fill(std::copy_n(block.begin(), std::min(block.size(), root.size()), root.begin()), root.end(), 0.0f);
  for (std::size_t level = 0; level + 1 < levels_.size(); ++level) {
    for (std::size_t node = 0; node < std::size_t{1} << level; ++node) {
      Split(levels_[level], node, levels_[level + 1], history);
    }
  }
  return true;
}

std::span<const float> PacketTree::Leaf(std::size_t leaf) const {
  if (levels_.empty()) return {};
  const Level& leaves = levels_.back();
  return std::span(leaves.values).subspan(leaf * leaves.length, leaves.length);
}

void PacketTree::Split(Level& parents, std::size_t node, Level& children, History history) {
  const std::span values = parents.Node(node);
  const auto take_end_as_history = [&] { std::ranges::copy(values.last(parents.history), values.begin()); };
  if (history == History::kPeriodic) take_end_as_history();
  // Halving the rate has mirrored the spectrum of an odd node, so there the low band is the upper one.
  const std::size_t mirrored = node % 2;
  Decimate(values, reversed_low_, 2, children.Samples(2 * node + mirrored));
  Decimate(values, reversed_high_, 2, children.Samples(2 * node + 1 - mirrored));
  if (history == History::kCarried) take_end_as_history();
}

}  // namespace qelora::dsp
