#include "activex/spectrogram/level_scale.h"

#include <tuple>

namespace qelora::activex {

LevelScale::LevelScale(double low, double span, double lower_limit, double upper_limit, chart::Ramp ramp)
    : low_(static_cast<float>(low)), per_level_(static_cast<float>(1 / span)) {
  std::tie(lowest_, highest_) =
      std::pair(FractionOf(static_cast<float>(lower_limit)), FractionOf(static_cast<float>(upper_limit)));
  for (int step = 0; step <= kSteps; ++step) colors_[step] = chart::RampColor(static_cast<double>(step) / kSteps, ramp);
}

}  // namespace qelora::activex
