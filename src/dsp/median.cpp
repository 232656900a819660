#include "dsp/median.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace qelora::dsp {
namespace {

/// An order that holds with NaN too, as searching and sorting need.
constexpr auto kBefore = [](float a, float b) { return a < b || (std::isnan(b) && !std::isnan(a)); };

void ReplaceSorted(std::span<float> sorted, float leaving, float entering) {
  auto place = std::ranges::lower_bound(sorted, leaving, kBefore);
  for (; place + 1 != sorted.end() && kBefore(place[1], entering); ++place) place[0] = place[1];
  for (; place != sorted.begin() && kBefore(entering, place[-1]); --place) place[0] = place[-1];
  *place = entering;
}

}  // namespace

void MedianFilter(std::span<float> values, std::size_t width) {
  if (values.empty() || width < 3) return;
  const std::size_t half = (width - 1) / 2;
  const auto ahead = [&](std::size_t i) { return values[std::min(i, values.size() - 1)]; };

  // The window twice: as a ring in order of arrival, because `values` is overwritten, and sorted.
  std::vector<float> ring(half, values.front());
  for (std::size_t i = 0; i <= half; ++i) ring.push_back(ahead(i));
  std::vector<float> sorted = ring;
  std::ranges::sort(sorted, kBefore);

  auto oldest = ring.begin();
  for (std::size_t i = 0; i < values.size(); ++i) {
    const float entering = ahead(i + half + 1);
    values[i] = sorted[half];
    ReplaceSorted(sorted, *oldest, entering);
    *oldest = entering;
    if (++oldest == ring.end()) oldest = ring.begin();
  }
}

}  // namespace qelora::dsp
