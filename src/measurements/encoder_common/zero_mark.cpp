#include "measurements/encoder_common/zero_mark.h"

namespace qelora::encoder {

using dsp::Comparator;

void ZeroMark::Begin(const Signals& block, const dsp::Extremes<float>& phase_a, bool continues) {
  if (!continues) *this = {};
  const float before = continues ? last_sample_ : block.mark.front();
  levels_.Take(block.mark, block.a, phase_a);
  last_sample_ = block.mark.back();

  const auto thresholds = dsp::Thresholds::ForSwing(levels_.levels());
  comparator_ = is_live_ ? Comparator(thresholds, comparator_.IsHigh()) : Comparator::StartingAt(before, thresholds);
  is_live_ = levels_.AreKnown() && !IsOnlyNoise(block.mark, levels_.levels(), block.mark_levels);
}

}  // namespace qelora::encoder
