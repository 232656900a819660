#include "measurements/encoder_common/phase_a.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qelora::encoder {

using dsp::Comparator;
using dsp::Edge;

namespace {

/// Whether a block surely holds pulses, many and more even than those of noise, as also those of a wheel that lacks a
/// tooth are, or closer together.
bool HasFastPulses(std::span<const float> block, const dsp::Thresholds& band) {
  constexpr int kFewestPeriods = 16;
  constexpr int kShortestOfNoise = 4;
  Comparator comparator(band, true);
  std::ptrdiff_t edge = -1;
  std::ptrdiff_t period_before = 0;
  std::ptrdiff_t total = 0;
  std::ptrdiff_t change = 0;
  int periods = 0;
  for (std::ptrdiff_t i = 0; i < std::ssize(block); ++i) {
    if (comparator.Take(block[i]) != Edge::kRising) continue;
    if (edge >= 0) {
      const std::ptrdiff_t period = i - edge;
      if (periods++ > 0) change += std::abs(period - period_before);
      total += period_before = period;
    }
    edge = i;
  }
  return periods >= kFewestPeriods &&
         (change <= std::max<std::ptrdiff_t>(periods, total / 4) || total < kShortestOfNoise * periods);
}

float MiddleOne(std::vector<float>& values) {
  const auto middle = values.begin() + std::ssize(values) / 2;
  std::ranges::nth_element(values, middle);
  return *middle;
}

}  // namespace

void PhaseA::Begin(const Signals& block, const dsp::Extremes<float>& levels, const Parameters& parameters,
                   bool continues) {
  constexpr std::size_t kFewestSamplesOfNoise = 2500;  // It is known by its periods.
  constexpr float kSmallestMove = 0.02f;               // Of the range.
  if (!continues) {
    comparator_.reset();
    recent_.clear();
  }
  recent_.insert(recent_.end(), block.a.begin(), block.a.end());
  const std::size_t judged = std::max(block.a.size(), kFewestSamplesOfNoise);
  if (recent_.size() > judged) recent_.erase(recent_.begin(), recent_.end() - judged);
  const auto band = dsp::Thresholds::ForSwing(levels);
  reach_ = {std::min(reach_.min, levels.min), std::max(reach_.max, levels.max)};
  if (!continues || !parameters.auto_threshold) reach_ = dsp::MinMax(block.a);
  // Hum has a direction as long as the levels of phase B are unknown.
  const bool has_moved = !parameters.use_b || reach_.max - reach_.min > kSmallestMove * block.a_levels.max;
  stands_ = parameters.auto_threshold && (!has_moved || IsOnlyNoise(recent_, levels, block.a_levels));
  smallest_turn_ = parameters.auto_threshold && !stands_ ? SmallestTurn(block.a, levels) : 0;
  if (!stands_ || !comparator_) levels_ = levels;
  if (stands_) return;
  if (!comparator_) extreme_ = block.a.front();
  comparator_ = comparator_ ? Comparator(band, comparator_->IsHigh()) : Comparator::StartingAt(block.a.front(), band);
}

Edge PhaseA::Take(float sample) {
  if (stands_) return Edge::kNone;
  extreme_ = comparator_->IsHigh() ? std::max(extreme_, sample) : std::min(extreme_, sample);
  if (std::abs(sample - extreme_) < smallest_turn_) return Edge::kNone;
  const Edge edge = comparator_->Take(sample);
  if (edge != Edge::kNone) extreme_ = sample;
  return edge;
}

float PhaseA::SmallestTurn(std::span<const float> block, const dsp::Extremes<float>& levels) {
  // Each wider than white noise from its lowest to its highest sample, by the middle one of its bends or of its widths
  // in short windows. Pulses bend at few samples, and slow ones hardly at all. A ripple near half the rate bends far
  // more than it is wide, and is no wider in a longer window.
  constexpr float kNoiseByBend = 5.5f;
  constexpr std::pair<std::size_t, float> kNoiseByWidth[] = {{6, 4.0f}, {24, 2.5f}};
  // In a shorter block also few periods can be fast ones, which bend everywhere.
  constexpr std::size_t kSamplesForFewPeriods = 500;
  if (block.size() < 3 || HasFastPulses(block, dsp::Thresholds::ForSwing(levels))) return 0;
  bends_.resize(block.size() - 2);
  for (std::size_t i = 0; i < bends_.size(); ++i) bends_[i] = std::abs(block[i] - 2 * block[i + 1] + block[i + 2]);
  float noise = kNoiseByBend * MiddleOne(bends_);
  for (const auto& [window, factor] : kNoiseByWidth) {
    if (block.size() < window) break;
    widths_.resize(block.size() / window);
    for (std::size_t i = 0; i < widths_.size(); ++i) {
      const auto [low, high] = dsp::MinMax(block.subspan(i * window, window));
      widths_[i] = high - low;
    }
    noise = std::min(noise, factor * MiddleOne(widths_));
  }
  const float third = (levels.max - levels.min) / 3;
  return block.size() < kSamplesForFewPeriods ? third : std::max(noise, third);
}

}  // namespace qelora::encoder
