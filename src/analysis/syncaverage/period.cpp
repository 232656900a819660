#include "analysis/syncaverage/period.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/statistics.h"

namespace qelora::syncaverage {
namespace {

void RemoveMean(std::span<float> period) {
  const double mean = dsp::Mean(period);
  for (float& point : period) point = static_cast<float>(point - mean);
}

}  // namespace

void ResampleBlock(std::span<const float> source, std::span<float> points) {
  // In parts of which a sample is as long as there are points, and a point as long as there are samples.
  const double share = 1 / static_cast<double>(source.size());
  auto sample = source.begin();
  std::size_t left = points.size();
  for (float& point : points) {
    std::size_t missing = source.size();
    if (missing < left) {
      point = *sample;
    } else {
      double sum = 0;
      for (; missing >= left; left = points.size()) {
        sum += static_cast<double>(left) * *sample++;
        missing -= left;
      }
      if (missing > 0) sum += static_cast<double>(missing) * *sample;
      point = static_cast<float>(sum * share);
    }
    left -= missing;
  }
}

void Differentiate(std::vector<float>& samples, double rate_hz) {
  for (std::size_t i = 1; i < samples.size(); ++i) {
    samples[i - 1] = static_cast<float>((double{samples[i]} - samples[i - 1]) * rate_hz);
  }
  samples.pop_back();
}

void Integrate(std::span<float> period, double step_s) {
  RemoveMean(period);
  double sum = 0;
  for (float& point : period) point = static_cast<float>(sum += point * step_s);
  RemoveMean(period);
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
