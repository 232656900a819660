#pragma once

#include <optional>
#include <vector>

#include "dsp/crossings.h"
#include "measurements/encoder_common/counting.h"

namespace qelora::encoder {

/// Finds the edges of phase A from block to block. While automatic levels find nothing but noise the encoder stands
/// still, and has none. With phase B it also stands until it has first moved after a gap.
class PhaseA {
 public:
  /// To be called before the samples of each block are taken.
  void Begin(const Signals& block, const dsp::Extremes<float>& levels, const Parameters& parameters, bool continues);
  /// Those of the last block in which it turned, or of noise when it has not turned yet.
  const dsp::Extremes<float>& levels() const { return levels_; }
  dsp::Edge Take(float sample);

 private:
  /// A third of the swing, and what the noise of a block does not reach. A block of a slow pulse holds only a part of
  /// its swing: its levels move with the signal, which would make an edge in each, and can be closer together than the
  /// noise.
  float SmallestTurn(std::span<const float> block, const dsp::Extremes<float>& levels);

  /// The present block, and before it as much as it takes to know noise.
  std::vector<float> recent_;
  bool stands_ = false;
  dsp::Extremes<float> reach_;  ///< Of phase A since the last gap, with automatic levels throughout.
  dsp::Extremes<float> levels_;
  std::optional<dsp::Comparator> comparator_;
  /// How far the signal must have come from its extreme since the last edge to make another one.
  float smallest_turn_ = 0;
  float extreme_ = 0;
  std::vector<float> bends_;
  std::vector<float> widths_;
};

}  // namespace qelora::encoder
