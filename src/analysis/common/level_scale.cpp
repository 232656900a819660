#include "analysis/common/level_scale.h"

#include <algorithm>

#include "dsp/arithmetic.h"
#include "dsp/power.h"

namespace qelora::analysis {

void LevelScale::ToLevels(std::span<const float> power, std::span<float> levels) const {
  if (y_scale == YScale::kDecibel) {
    return dsp::PowerToDecibels(power, levels, reference > 0 ? reference : kFallbackReference, power_floor);
  }
  if (power.data() != levels.data()) std::copy_n(power.begin(), levels.size(), levels.begin());
  if (!shows_power) dsp::SquareRoot(levels);
}

}  // namespace qelora::analysis
