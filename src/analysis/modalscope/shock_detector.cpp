#include "analysis/modalscope/shock_detector.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "dsp/statistics.h"

namespace qelora::modalscope {

std::optional<std::int64_t> ShockDetector::Process(const Pair<std::span<const float>>& blocks, std::int64_t end) {
  /// So much of a block after the trigger, the capture's second half is there.
  constexpr double kWaitingShare = 0.51;
  const std::int64_t length = std::ssize(blocks[kReference]);
  const std::int64_t first = end - length;
  if (end < last_end_) {
    Rearm();
    armed_from_ = 0;
  }
  last_end_ = end;

  if (state_ == DetectState::kLearning) {
    Learn(blocks);
    if (!rule_.levels) return std::nullopt;
  }
  if (state_ == DetectState::kArmed) {
    for (const Side side : kSides) {
      const auto index = FindShock(side, blocks[side], std::clamp<std::int64_t>(armed_from_ - first, 0, length));
      if (!index) continue;
      triggers_[side] = first + *index;
      state_ = DetectState::kTriggered;
    }
  }
  if (state_ != DetectState::kTriggered) return std::nullopt;

  const std::int64_t trigger = EarlierTrigger();
  if (end - trigger <= kWaitingShare * length) return std::nullopt;
  for (const Side side : kSides) {
    if (!triggers_[side]) triggers_[side] = first + FarthestFromMean(side, blocks[side]);
  }
  state_ = DetectState::kCaptured;
  return trigger + (capture_length_ + 1) / 2;
}

void ShockDetector::Rearm() {
  if (state_ == DetectState::kLearning || state_ == DetectState::kArmed) return;
  state_ = DetectState::kArmed;
  triggers_ = {};
  armed_from_ = last_end_;
}

void ShockDetector::Learn(const Pair<std::span<const float>>& blocks) {
  for (const Side side : kSides) {
    const double deviation = dsp::StandardDeviation(blocks[side]);
    noise_[side] = {dsp::Mean(blocks[side]), deviation,
                    rule_.levels ? (*rule_.levels)[side] : rule_.noise_factor * deviation};
  }
  state_ = DetectState::kArmed;
}

std::optional<std::size_t> ShockDetector::FindShock(Side side, std::span<const float> block, std::size_t from) const {
  const Noise& noise = noise_[side];
  const dsp::Extremes<float> extremes = dsp::MinMax(block);
  if (!(noise.threshold < (double{extremes.max} - extremes.min) / 2)) return std::nullopt;
  for (std::size_t i = from; i < block.size(); ++i) {
    const double deviation = block[i] - noise.mean;
    if ((rule_.positive_only ? deviation : std::abs(deviation)) > noise.threshold) return i;
  }
  return std::nullopt;
}

std::size_t ShockDetector::FarthestFromMean(Side side, std::span<const float> block) const {
  const dsp::Extremum highest = dsp::Maximum(block);
  const dsp::Extremum lowest = dsp::Minimum(block);
  return highest.value - noise_[side].mean >= noise_[side].mean - lowest.value ? highest.index : lowest.index;
}

std::int64_t ShockDetector::EarlierTrigger() const {
  constexpr std::int64_t kNever = std::numeric_limits<std::int64_t>::max();
  return std::min(triggers_[kReference].value_or(kNever), triggers_[kMeasured].value_or(kNever));
}

}  // namespace qelora::modalscope
