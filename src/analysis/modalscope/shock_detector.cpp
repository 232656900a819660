#include "analysis/modalscope/shock_detector.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "dsp/statistics.h"

namespace qelora::modalscope {
namespace {

/// The parts of a block that are judged one by one when its noise is learnt.
constexpr std::size_t kParts = 10;
/// A shock may ring across the threshold. It is over after this share of a capture without a crossing.
constexpr std::size_t kCaptureToQuiet = 20;

/// The noise of a block whose shocks are left out.
struct Quiet {
  double mean = 0;
  double deviation = 0;
  /// The first sample that is not left out.
  std::size_t begin = 0;
};

/// A part that is much louder than the quiet ones is a shock, which may ring for most of the block. Where there is
/// none, the figures are those of the whole block.
Quiet LeaveShocksOut(std::span<const float> block, double min_level) {
  constexpr double kLouderThanNoise = 4;
  const auto part = [&](std::size_t i) {
    const std::size_t begin = i * block.size() / kParts;
    return block.subspan(begin, (i + 1) * block.size() / kParts - begin);
  };
  std::array<double, kParts> levels;
  for (std::size_t i = 0; i < kParts; ++i) levels[i] = dsp::StandardDeviation(part(i));
  std::array<double, kParts> sorted = levels;
  std::ranges::sort(sorted);
  const double limit = kLouderThanNoise * std::max(sorted[kParts / 4], min_level);
  if (sorted.back() <= limit) return {dsp::Mean(block), dsp::StandardDeviation(block)};

  std::vector<float> quiet;
  std::optional<std::size_t> begin;
  for (std::size_t i = 0; i < kParts; ++i) {
    if (levels[i] > limit) continue;
    if (!begin) begin = part(i).data() - block.data();
    quiet.insert(quiet.end(), part(i).begin(), part(i).end());
  }
  return {dsp::Mean(quiet), dsp::StandardDeviation(quiet), *begin};
}

}  // namespace

std::optional<std::int64_t> ShockDetector::Process(const Pair<std::span<const float>>& blocks, std::int64_t end) {
  /// So much of a block after the trigger, the capture's second half is there.
  constexpr double kWaitingShare = 0.51;
  const std::int64_t length = std::ssize(blocks[kReference]);
  const std::int64_t first = end - length;
  if (end < last_end_) {
    Restart();
    armed_from_ = 0;
  }
  last_end_ = end;

  if (state_ == DetectState::kLearning) Learn(blocks, first);
  const std::size_t from = std::clamp<std::int64_t>(armed_from_ - first, 0, length);
  if (state_ == DetectState::kArmed) {
    for (const Side side : kSides) {
      if (const std::optional<std::size_t> index = FindCrossing(side, blocks[side], from)) {
        triggers_[side] = first + *index;
        state_ = DetectState::kTriggered;
      } else {
        noise_[side].mean = LeaveShocksOut(blocks[side], rule_.min_levels[side]).mean;
      }
    }
  }
  if (state_ != DetectState::kTriggered) return std::nullopt;

  const std::int64_t trigger = EarlierTrigger();
  if (end - trigger <= kWaitingShare * length) return std::nullopt;
  state_ = DetectState::kCaptured;
  return trigger + (capture_length_ + 1) / 2;
}

void ShockDetector::TakeCapture(const Pair<std::span<const float>>& capture, std::int64_t end) {
  const std::int64_t length = std::ssize(capture[kReference]);
  const std::int64_t first = end - length;
  const Side earlier = triggers_[kReference] == EarlierTrigger() ? kReference : kMeasured;
  const Side later = earlier == kReference ? kMeasured : kReference;
  // It may have been ringing when the noise was learnt.
  const std::int64_t trigger = BeginOfShock(earlier, capture[earlier], EarlierTrigger() - first);
  triggers_[earlier] = first + trigger;
  const std::vector<float> heights = Heights(later, capture[later]);

  // All shocks reach the other channel after the same delay, so there their heights add up. Those beyond the capture's
  // ends are missing in the sums, so a short delay counts more.
  std::vector<float> sums(length);
  for (const Peak& shock : FindShocks(earlier, capture[earlier])) {
    const std::int64_t shift = shock.begin - trigger;
    for (std::int64_t i = std::max<std::int64_t>(0, -shift); i < std::min(length, length - shift); ++i) {
      sums[i] += shock.height * heights[i + shift];
    }
  }
  for (std::int64_t i = 0; i < length; ++i) sums[i] *= length / 2 + 1 - std::abs(i - trigger);
  triggers_[later] = first + BeginOfShock(later, capture[later], dsp::Maximum(sums).index);
}

void ShockDetector::Restart() {
  state_ = DetectState::kLearning;
  triggers_ = {};
  armed_from_ = last_end_;
}

void ShockDetector::Learn(const Pair<std::span<const float>>& blocks, std::int64_t first) {
  for (const Side side : kSides) {
    const Quiet quiet = LeaveShocksOut(blocks[side], rule_.min_levels[side]);
    // One step of a converter that has hardly stirred is no shock, even though the mean lies between its values.
    constexpr double kStepsToShock = 1.5;
    const double over_noise = std::max(rule_.noise_factor * quiet.deviation, kStepsToShock * rule_.min_levels[side]);
    noise_[side] = {quiet.mean, quiet.deviation, rule_.levels ? (*rule_.levels)[side] : over_noise};
    armed_from_ = std::max<std::int64_t>(armed_from_, first + quiet.begin);
  }
  state_ = DetectState::kArmed;
}

bool ShockDetector::IsBeyond(Side side, float sample) const {
  const double deviation = sample - noise_[side].mean;
  return (rule_.positive_only ? deviation : std::abs(deviation)) > noise_[side].threshold;
}

std::optional<std::size_t> ShockDetector::FindCrossing(Side side, std::span<const float> block,
                                                       std::size_t from) const {
  for (std::size_t i = from; i < block.size(); ++i) {
    if (IsBeyond(side, block[i])) return i;
  }
  return std::nullopt;
}

std::vector<float> ShockDetector::Heights(Side side, std::span<const float> capture) const {
  const bool has_positive = rule_.positive_only && FindCrossing(side, capture, 0);
  std::vector<float> heights(capture.size());
  std::ranges::transform(capture, heights.begin(), [&](float sample) {
    const double deviation = sample - noise_[side].mean;
    return static_cast<float>(has_positive ? std::max(deviation, 0.0) : std::abs(deviation));
  });
  return heights;
}

std::vector<ShockDetector::Peak> ShockDetector::FindShocks(Side side, std::span<const float> capture) const {
  const std::vector<float> heights = Heights(side, capture);
  std::vector<Peak> shocks;
  std::size_t quiet_from = 0;
  for (auto i = FindCrossing(side, capture, 0); i; i = FindCrossing(side, capture, *i + 1)) {
    const bool is_over = *i - quiet_from > capture.size() / kCaptureToQuiet;
    if (shocks.empty() || is_over) shocks.push_back({static_cast<std::int64_t>(*i)});
    shocks.back().height = std::max(shocks.back().height, heights[*i]);
    quiet_from = *i + 1;
  }
  return shocks;
}

std::size_t ShockDetector::BeginOfShock(Side side, std::span<const float> capture, std::size_t at) const {
  std::size_t begin = at;
  for (std::size_t i = at + 1; i-- > 0 && begin - i <= capture.size() / kCaptureToQuiet;) {
    if (IsBeyond(side, capture[i])) begin = i;
  }
  return begin;
}

std::int64_t ShockDetector::EarlierTrigger() const {
  constexpr std::int64_t kNever = std::numeric_limits<std::int64_t>::max();
  return std::min(triggers_[kReference].value_or(kNever), triggers_[kMeasured].value_or(kNever));
}

}  // namespace qelora::modalscope
