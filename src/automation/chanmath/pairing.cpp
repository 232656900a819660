#include "automation/chanmath/pairing.h"

#include <algorithm>
#include <cmath>

#include "server/shared/ring_layout.h"

namespace qelora::chanmath {

std::optional<Pairing> PairUp(float rate_a_hz, float rate_b_hz) {
  const auto [slower_hz, faster_hz] = std::minmax(rate_a_hz, rate_b_hz);
  if (!(slower_hz > 0)) return Pairing{automation::Step::kTenth, 0};  // It has yet to be described.
  const automation::Step step = automation::StepFor(slower_hz);
  // Blocks of whole seconds get longer until there is a sample in them.
  const double longest_s = step == automation::Step::kTenth ? 0.1 : std::ceil(std::max(1 / double{slower_hz}, 1.0));
  if (longest_s * faster_hz > kLongestBlock) return std::nullopt;

  if (rate_b_hz < 10 * rate_a_hz) return Pairing{step, 0};
  // A slow channel may also be late, and its blocks long: then a lower decade, whose ring lasts longer, does as well.
  constexpr double kLatenessS = 1;
  constexpr double kFineEnough = 100;
  const auto decade_rate_hz = [&](int decade) { return double{rate_b_hz} / server::kDecadeFactors[decade]; };
  int decade_b = 1;
  while (decade_b + 1 < server::kDecades && decade_rate_hz(decade_b + 1) >= kFineEnough * rate_a_hz &&
         server::kRingSizes[decade_b] < decade_rate_hz(decade_b) * (2 * longest_s + kLatenessS)) {
    ++decade_b;
  }
  return Pairing{step, decade_b};
}

}  // namespace qelora::chanmath
