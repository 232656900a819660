#include "graphs/xytrace/pairing.h"

#include <utility>

namespace qelora::xytrace {

std::optional<std::array<float, 2>> Pairing::Take(Axis axis, float value, std::optional<Axis> pace) {
  constexpr std::chrono::milliseconds kWindow{30};
  const platform::Clock::SteadyTime now = clock_.Now();
  const bool is_close = now - std::exchange(last_time_, now) < kWindow;
  const bool is_due = pace ? axis == *pace : is_close;
  newest_[axis] = value;
  if (!is_due || !newest_[kX] || !newest_[kY]) return std::nullopt;
  return std::array{*newest_[kX], *newest_[kY]};
}

}  // namespace qelora::xytrace
