#include "measurements/encoder_common/zero_mark.h"

#include <algorithm>

namespace qelora::encoder {

using dsp::Comparator;

void ZeroMark::Begin(const Signals& block, const dsp::Extremes<float>& phase_a, bool continues) {
  if (!continues) *this = {};
  const dsp::Extremes<float> found = dsp::MinMax(block.mark);
  const float before = continues ? last_sample_ : block.mark.front();
  levels_ =
      continues ? dsp::Extremes<float>{std::min(levels_.min, found.min), std::max(levels_.max, found.max)} : found;
  // The user may have set both levels to the centre of phase A.
  const dsp::Extremes<float> a = phase_a.max > phase_a.min ? phase_a : dsp::MinMax(block.a);
  phase_a_swing_ = std::max(phase_a_swing_, a.max - a.min);
  last_sample_ = block.mark.back();

  const auto thresholds = dsp::Thresholds::ForSwing(levels_);
  comparator_ = is_live_ ? Comparator(thresholds, comparator_.IsHigh()) : Comparator::StartingAt(before, thresholds);
  is_live_ = 3 * (levels_.max - levels_.min) > phase_a_swing_ && !IsOnlyNoise(block.mark, levels_, block.mark_levels);
}

}  // namespace qelora::encoder
