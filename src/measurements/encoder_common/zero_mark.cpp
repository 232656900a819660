#include "measurements/encoder_common/zero_mark.h"

#include <algorithm>

namespace qelora::encoder {

using dsp::Comparator;

void ZeroMark::Begin(std::span<const float> block, const dsp::Extremes<float>& phase_a, bool continues) {
  if (!continues) *this = {};
  const dsp::Extremes<float> found = dsp::MinMax(block);
  const float before = continues ? last_sample_ : block.front();
  levels_ =
      continues ? dsp::Extremes<float>{std::min(levels_.min, found.min), std::max(levels_.max, found.max)} : found;
  phase_a_swing_ = std::max(phase_a_swing_, phase_a.max - phase_a.min);
  last_sample_ = block.back();

  const auto thresholds = dsp::Thresholds::ForSwing(levels_);
  comparator_ = is_live_ ? Comparator(thresholds, comparator_.IsHigh()) : Comparator::StartingAt(before, thresholds);
  is_live_ = 3 * (levels_.max - levels_.min) > phase_a_swing_;
}

}  // namespace qelora::encoder
