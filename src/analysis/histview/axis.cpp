#include "analysis/histview/axis.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace qelora::histview {
namespace {

/// Samples are first sorted into so many equal bins, of which each column takes whole ones.
constexpr std::int64_t kFineBins = std::int64_t{1} << kMostBits;

int BitDepth(float max_level, float min_level) {
  // A converter's full scale may be one code short of a power of two, and both levels are rounded.
  constexpr double kSlackBits = 0.02;
  return static_cast<int>(ResolutionBits(max_level, min_level) + kSlackBits);
}

int WholeColumns(double columns) {
  return columns >= 1 ? static_cast<int>(std::min(columns, 2.0 * kFineBins)) : 1;
}

}  // namespace

double ResolutionBits(float max_level, float min_level) {
  const double bits = std::log2(2.0 * max_level / min_level);
  return bits > 0 ? std::min<double>(bits, kMostBits) : 0;
}

Axis Axis::ByVoltage(float max_level, float min_level, float step) {
  return {.columns = WholeColumns(max_level / step * 2),
          .half_range = max_level,
          .nominal_width = step,
          .max_level = max_level,
          .min_level = min_level};
}

Axis Axis::ByCodes(float max_level, float min_level, float step_bits) {
  const int bits = BitDepth(max_level, min_level);
  const double codes = std::ldexp(1, bits);
  const double codes_per_column = std::exp2(step_bits - 1.0);
  return {.columns = WholeColumns(codes / codes_per_column),
          .half_range = codes / 2,
          .nominal_width = std::trunc(codes_per_column),
          .max_level = max_level,
          .min_level = min_level};
}

int Axis::ColumnOf(float sample) const {
  // In the middle of its code's step, where no rounding of the sample moves it to a neighbour's column.
  const double centred = sample + min_level / 2.0;
  const double place = (centred / max_level + 1) * (kFineBins / 2);
  const std::int64_t bin = place > 0 ? static_cast<std::int64_t>(std::min(place, kFineBins - 1.0)) : 0;
  // The last column i that begins at or before the bin; it begins at floor(i * kFineBins / columns).
  return static_cast<int>(((bin + 1) * columns - 1) / kFineBins);
}

double Axis::ValueAt(double offset) const {
  // They lie around the columns' middles, and were counted half a step of the converter higher.
  const double middle = columns % 2 ? offset : offset + 0.5;
  return middle * Width() - min_level / 2.0 / max_level * half_range;
}

}  // namespace qelora::histview
