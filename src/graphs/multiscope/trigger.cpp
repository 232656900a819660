#include "graphs/multiscope/trigger.h"

#include <algorithm>
#include <cmath>

namespace qelora::multiscope {

std::optional<std::size_t> FindCrossing(std::span<const float> block, float level, Slope slope) {
  const float sign = slope == Slope::kRising ? 1 : -1;
  std::optional<std::size_t> first_beyond;
  bool has_been_short = false;
  bool is_armed = false;
  bool begins = true;
  for (std::size_t i = 0; i < block.size(); ++i) {
    const float above = sign * (block[i] - level);
    if (std::isnan(above)) {
      begins = true;
      continue;
    }
    if (above > 0) {
      if (is_armed && !begins) return i;
      is_armed = false;
      first_beyond = first_beyond.value_or(i);
    } else if (above < 0 || begins) {
      is_armed = has_been_short = true;
    }
    begins = false;
  }
  return has_been_short ? std::nullopt : first_beyond;
}

bool HoldOff::Shows(bool triggered, double period_s) {
  constexpr double kHoldS = 2;
  if (triggered) cycles_left_ = static_cast<int>(std::lround(kHoldS / period_s));
  const bool shows = triggered || cycles_left_ < 0;
  if (cycles_left_ >= 0) --cycles_left_;
  return shows;
}

void HoldOff::Release() {
  cycles_left_ = std::min(cycles_left_, 0);
}

}  // namespace qelora::multiscope
