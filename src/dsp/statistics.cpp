#include "dsp/statistics.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <numeric>

#include "dsp/vectorised.h"

namespace qelora::dsp {
namespace {

/// A reduction keeps this many partial results. They fill several vector registers, so that no
/// step waits for the one before it, and the order of a sum is the same on every processor.
constexpr std::size_t kLanes = 32;

/// Calls step(lane, i) for every i below `count`, dealing the indexes out to the lanes.
template <typename Step>
void ForEachInLanes(std::size_t count, Step step) {
  const std::size_t rest = count % kLanes;
  for (std::size_t start = 0; start < count - rest; start += kLanes) {
#pragma omp simd
    for (std::size_t lane = 0; lane < kLanes; ++lane) step(lane, start + lane);
  }
  for (std::size_t lane = 0; lane < rest; ++lane) step(lane, count - rest + lane);
}

template <typename Term>
double SumOf(std::size_t count, Term term) {
  std::array<double, kLanes> sums{};
  ForEachInLanes(count, [&](std::size_t lane, std::size_t i) { sums[lane] += term(i); });
  return std::reduce(sums.begin(), sums.end());
}

template <typename Sample>
double SumOfSquaresAbout(double centre, std::span<const Sample> values) {
  return SumOf(values.size(), [=](std::size_t i) {
    const double deviation = values[i] - centre;
    return deviation * deviation;
  });
}

template <typename Sample>
double DeviationOf(std::span<const Sample> values) {
  if (values.size() < 2) return 0;
  const auto count = static_cast<double>(values.size());
  const double mean = SumOf(values.size(), [=](std::size_t i) { return values[i]; }) / count;
  return std::sqrt(SumOfSquaresAbout(mean, values) / (count - 1));
}

template <typename Sample>
bool AreFinite(std::span<const Sample> values) {
  int found = 0;
  for (const Sample value : values) found |= !std::isfinite(value);
  return found == 0;
}

template <typename Sample>
Extremes<Sample> FindExtremes(std::span<const Sample> values) {
  // A comparison with NaN is false, so only the starting value has to be a number.
  const auto number = std::ranges::find_if(values, [](Sample value) { return !std::isnan(value); });
  if (number == values.end()) return {};
  std::array<Sample, kLanes> lows;
  lows.fill(*number);
  auto highs = lows;
  ForEachInLanes(values.size(), [&](std::size_t lane, std::size_t i) {
    const Sample value = values[i];
    const Sample low = lows[lane];
    const Sample high = highs[lane];
    lows[lane] = value < low ? value : low;
    highs[lane] = value > high ? value : high;
  });
  return {std::ranges::min(lows), std::ranges::max(highs)};
}

Extremum Locate(std::span<const float> values, float value) {
  const auto place = std::ranges::find(values, value);
  if (place == values.end()) return {};
  return {value, static_cast<std::size_t>(place - values.begin())};
}

}  // namespace

QELORA_VECTORISED Extremes<std::int16_t> MinMax(std::span<const std::int16_t> values) {
  return FindExtremes(values);
}

QELORA_VECTORISED Extremes<std::int32_t> MinMax(std::span<const std::int32_t> values) {
  return FindExtremes(values);
}

QELORA_VECTORISED Extremes<float> MinMax(std::span<const float> values) {
  return FindExtremes(values);
}

QELORA_VECTORISED Extremes<double> MinMax(std::span<const double> values) {
  return FindExtremes(values);
}

Extremum Maximum(std::span<const float> values) {
  return Locate(values, MinMax(values).max);
}

Extremum Minimum(std::span<const float> values) {
  return Locate(values, MinMax(values).min);
}

QELORA_VECTORISED double Sum(std::span<const float> values) {
  return SumOf(values.size(), [=](std::size_t i) { return values[i]; });
}

double Mean(std::span<const float> values) {
  return values.empty() ? 0 : Sum(values) / static_cast<double>(values.size());
}

QELORA_VECTORISED double SumOfSquares(std::span<const float> values) {
  return SumOfSquaresAbout(0, values);
}

QELORA_VECTORISED double SumOfSquares(std::span<const double> values) {
  return SumOfSquaresAbout(0, values);
}

QELORA_VECTORISED double StandardDeviation(std::span<const float> values) {
  return DeviationOf(values);
}

QELORA_VECTORISED double StandardDeviation(std::span<const double> values) {
  return DeviationOf(values);
}

QELORA_VECTORISED double DotProduct(std::span<const float> a, std::span<const float> b) {
  assert(b.size() >= a.size());
  return SumOf(a.size(), [=](std::size_t i) { return static_cast<double>(a[i]) * b[i]; });
}

QELORA_VECTORISED bool AllFinite(std::span<const float> values) {
  return AreFinite(values);
}

QELORA_VECTORISED bool AllFinite(std::span<const double> values) {
  return AreFinite(values);
}

QELORA_VECTORISED bool HasNan(std::span<const float> values) {
  int found = 0;
  for (const float value : values) found |= std::isnan(value);
  return found != 0;
}

std::span<const float> AfterLastGap(std::span<const float> values) {
  if (AllFinite(values)) return values;
  const auto gap = std::find_if(values.rbegin(), values.rend(), [](float value) { return !std::isfinite(value); });
  return values.last(gap - values.rbegin());
}

QELORA_VECTORISED bool CopyAndFindNan(std::span<const float> values, std::span<float> copy) {
  // The long second stretch starts on a cache line of the copy, so that no store straddles two.
  constexpr std::size_t kLineBytes = 64;
  const std::size_t to_line = -reinterpret_cast<std::uintptr_t>(copy.data()) % kLineBytes / sizeof(float);
  int found = 0;
  const auto copy_stretch = [&](std::size_t first, std::size_t end) {
    for (std::size_t i = first; i < end; ++i) {
      copy[i] = values[i];
      found |= std::isnan(values[i]);
    }
  };
  copy_stretch(0, std::min(to_line, values.size()));
  copy_stretch(to_line, values.size());
  return found != 0;
}

}  // namespace qelora::dsp
