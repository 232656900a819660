#include "analysis/bands/analyser/band_average.h"

#include <cmath>
#include <limits>

namespace qelora::analysis {

void BandAverage::Add(const AveragingStep& step, std::span<const float> powers) {
  constexpr float kForgottenShare = 1e-4f;
  weight_ = weight_ * step.old_weight + step.new_weight;
  for (std::size_t band = 0; band < values_.size(); ++band) {
    const bool is_known = !std::isnan(powers[band]);
    sums_[band] = sums_[band] * step.old_weight + (is_known ? powers[band] * step.new_weight : 0);
    weights_[band] = weights_[band] * step.old_weight + (is_known ? step.new_weight : 0);
    values_[band] = weights_[band] > kForgottenShare * weight_ ? sums_[band] * (weight_ / weights_[band])
                                                               : std::numeric_limits<float>::quiet_NaN();
  }
}

}  // namespace qelora::analysis
