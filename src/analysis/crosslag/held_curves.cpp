#include "analysis/crosslag/held_curves.h"

#include <algorithm>
#include <functional>

#include "dsp/arithmetic.h"

namespace qelora::crosslag {

bool HeldCurves::Add(std::span<const float> level, double duration_s) {
  constexpr double kRoundingSlack = 1e-6;  // A hundred times 0.1 s are 10 s.
  if (elapsed_s_ + kRoundingSlack >= interval_s_) return false;
  if (count_++ == 0) {
    maximum_.assign(level.begin(), level.end());
    sum_.assign(level.size(), 0);
  }
  dsp::HoldMaximum(maximum_, level);
  std::ranges::transform(sum_, level, sum_.begin(), std::plus());
  elapsed_s_ += duration_s;
  return true;
}

std::vector<float> HeldCurves::Mean() const {
  std::vector<float> mean(sum_.size());
  std::ranges::transform(sum_, mean.begin(), [this](double sum) { return static_cast<float>(sum / count_); });
  return mean;
}

}  // namespace qelora::crosslag
