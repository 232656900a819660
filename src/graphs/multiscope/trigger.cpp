#include "graphs/multiscope/trigger.h"

#include <algorithm>
#include <cmath>

namespace qelora::multiscope {

std::optional<std::size_t> FindCrossing(std::span<const float> block, float level, Slope slope) {
  const float sign = slope == Slope::kRising ? 1 : -1;
  const auto is_beyond = [=](float sample) { return sign * sample > sign * level; };
  const auto is_short = [=](float sample) { return sign * sample < sign * level; };
  auto from = block.begin();
  if (!block.empty() && is_beyond(block.front())) from = std::ranges::find_if(block, is_short);
  const auto crossing = std::find_if(from == block.end() ? block.begin() : from, block.end(), is_beyond);
  if (crossing == block.end()) return std::nullopt;
  return crossing - block.begin();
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
