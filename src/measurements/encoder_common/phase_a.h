#pragma once

#include <optional>

#include "dsp/crossings.h"
#include "measurements/encoder_common/counting.h"

namespace qelora::encoder {

/// Finds the edges of phase A from block to block. While automatic levels find nothing but noise the encoder stands
/// still, and has none.
class PhaseA {
 public:
  /// To be called before the samples of each block are taken.
  void Begin(const Signals& block, const dsp::Extremes<float>& levels, const Parameters& parameters, bool continues) {
    if (!continues) comparator_.reset();
    stands_ = parameters.auto_threshold && IsOnlyNoise(block.a, levels, block.a_levels);
    if (!stands_ || !comparator_) levels_ = levels;
    if (stands_) return;
    const auto band = dsp::Thresholds::ForSwing(levels);
    comparator_ =
        comparator_ ? dsp::Comparator(band, comparator_->IsHigh()) : dsp::Comparator::StartingAt(block.a.front(), band);
  }
  /// Those of the last block in which it turned, or of noise when it has not turned yet.
  const dsp::Extremes<float>& levels() const { return levels_; }
  dsp::Edge Take(float sample) { return stands_ ? dsp::Edge::kNone : comparator_->Take(sample); }

 private:
  bool stands_ = false;
  dsp::Extremes<float> levels_;
  std::optional<dsp::Comparator> comparator_;
};

}  // namespace qelora::encoder
