#include "activex/chart/columns.h"

#include <cstring>

namespace qelora::chart {

ValueRange MinMax(std::span<const float> values, ValueRange range) {
  using Floats = float __attribute__((vector_size(16)));
  constexpr std::size_t kLanes = sizeof(Floats) / sizeof(float);

  if (values.size() >= 2 * kLanes) {
    Floats low = Floats{} + range.min;
    Floats high = Floats{} + range.max;
    for (; values.size() >= kLanes; values = values.subspan(kLanes)) {
      Floats next;
      std::memcpy(&next, values.data(), sizeof next);
      low = next < low ? next : low;
      high = next > high ? next : high;
    }
    for (std::size_t lane = 0; lane < kLanes; ++lane) {
      range.min = low[lane] < range.min ? low[lane] : range.min;
      range.max = high[lane] > range.max ? high[lane] : range.max;
    }
  }
  for (const float value : values) range.Include(value);
  return range;
}

}  // namespace qelora::chart
