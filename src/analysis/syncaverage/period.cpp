#include "analysis/syncaverage/period.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "dsp/statistics.h"

namespace qelora::syncaverage {
namespace {

void StretchByHolding(std::span<const float> source, std::span<float> points) {
  for (std::size_t i = 0, begin = 0; i < source.size(); ++i) {
    const std::size_t end = points.size() * (i + 1) / source.size();
    std::fill(points.begin() + begin, points.begin() + end, source[i]);
    begin = end;
  }
}

void ShrinkByMaximum(std::span<const float> source, std::span<float> points) {
  const std::size_t groups = points.size() - 1;
  for (std::size_t i = 0; i < groups; ++i) {
    const std::size_t begin = source.size() * i / groups;
    const std::size_t width = (source.size() + groups - 1) / groups;
    points[i + 1] = std::ranges::max(source.subspan(begin, std::min(width, source.size() - begin)));
  }
}

void Differentiate(std::span<float> period) {
  std::adjacent_difference(period.begin(), period.end(), period.begin());
  period.front() = 0;
}

void Integrate(std::span<float> period) {
  const double mean = dsp::Mean(period);
  double sum = 0;
  for (float& point : period) point = static_cast<float>(sum += point - mean);
}

}  // namespace

void ResampleBlock(std::span<const float> source, std::span<float> points) {
  if (source.empty() || points.empty()) return;
  points.front() = source.front();
  source.size() < points.size() ? StretchByHolding(source, points) : ShrinkByMaximum(source, points);
}

void IntegrateDifferentiate(analysis::Integration integration, std::span<float> period) {
  const int derivatives = analysis::Derivatives(integration);
  for (int pass = 0; pass < std::abs(derivatives); ++pass) derivatives > 0 ? Differentiate(period) : Integrate(period);
}

std::vector<float> HarmonicLevels(std::span<const float> period, int count, dsp::RealFft& transform) {
  const auto mean = static_cast<float>(dsp::Mean(period));
  std::ranges::transform(period, transform.Samples().begin(), [mean](float point) { return point - mean; });
  const auto bins = transform.Forward();
  const float to_rms = std::numbers::sqrt2_v<float> / static_cast<float>(period.size());
  std::vector<float> levels(count);
  for (int order = 1; order <= count; ++order) levels[order - 1] = std::abs(bins[order]) * to_rms;
  return levels;
}

std::vector<float> InDecibels(std::span<const float> levels, float reference) {
  std::vector<float> decibels;
  for (const float level : levels) decibels.push_back(level > 0 ? 20 * std::log10(level / reference) : 0);
  return decibels;
}

}  // namespace qelora::syncaverage
