#include "viewer/recbrowse/data/column_statistics.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "dsp/statistics.h"

namespace qelora::recbrowse {
namespace {

/// A value on the level counts for the step that reaches it.
double CountCrossings(std::span<const float> values, float level) {
  constexpr std::size_t kStride = 256;  // A loop of known length is vectorised.
  const auto crosses = [&](std::size_t i) {
    const float before = values[i - 1];
    return ((values[i] >= level) & (before < level)) | ((values[i] <= level) & (before > level));
  };
  double crossings = 0;
  std::size_t next = 1;
  for (; next + kStride <= values.size(); next += kStride) {
    int in_stride = 0;
    for (std::size_t i = 0; i < kStride; ++i) in_stride += crosses(next + i);
    crossings += in_stride;
  }
  for (; next < values.size(); ++next) crossings += crosses(next);
  return crossings;
}

/// Adds what follows from the other figures of `count` values.
ColumnStatistics Completed(ColumnStatistics figures, double count, double crossings, double rate_hz) {
  figures.rms = std::hypot(figures.mean, figures.std_dev * std::sqrt((count - 1) / count));
  figures.main_frequency_hz = crossings * rate_hz / (2 * count);
  return figures;
}

ColumnStatistics OfNumbers(std::span<const float> values, double rate_hz) {
  if (values.empty()) return {};
  const auto [min, max] = dsp::MinMax(values);
  const double mean = dsp::Mean(values);
  return Completed({.min = min, .max = max, .mean = mean, .std_dev = dsp::StandardDeviation(values)},
                   static_cast<double>(values.size()), CountCrossings(values, static_cast<float>(mean)), rate_hz);
}

ColumnStatistics OfRisingRamp(double first, double step, double count, double rate_hz) {
  const double last = first + (count - 1) * step;
  const double std_dev = count > 1 ? step * std::sqrt(count * (count + 1) / 12) : 0;
  return Completed({.min = first, .max = last, .mean = (first + last) / 2, .std_dev = std_dev}, count, count > 1,
                   rate_hz);
}

}  // namespace

ColumnStatistics ComputeColumnStatistics(const Series<float>& values, RowRange rows, double rate_hz) {
  const int count = std::min(rows.count, values.Size() - rows.first);
  if (count <= 0) return {};
  if (const auto& ramp = values.AsRamp()) return OfRisingRamp(values[rows.first], ramp->step, count, rate_hz);
  const std::span<const float> all = values.Stored().subspan(rows.first, count);
  if (!dsp::HasNan(all)) return OfNumbers(all, rate_hz);
  std::vector<float> numbers;
  std::ranges::copy_if(all, std::back_inserter(numbers), [](float value) { return !std::isnan(value); });
  return OfNumbers(numbers, rate_hz);
}

}  // namespace qelora::recbrowse
