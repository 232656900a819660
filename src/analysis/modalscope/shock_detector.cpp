#include "analysis/modalscope/shock_detector.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>

#include "dsp/statistics.h"

namespace qelora::modalscope {
namespace {

/// The parts of a block that are judged one by one when its noise is learnt.
constexpr std::size_t kParts = 10;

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
      if (!HasShock(side, blocks[side])) continue;
      const std::optional<std::size_t> index = FindCrossing(side, blocks[side], from);
      if (!index) continue;
      triggers_[side] = first + *index;
      state_ = DetectState::kTriggered;
    }
  }
  if (state_ != DetectState::kTriggered) return std::nullopt;

  const std::int64_t trigger = EarlierTrigger();
  if (end - trigger <= kWaitingShare * length) return std::nullopt;
  for (const Side side : kSides) {
    if (triggers_[side]) continue;
    const std::optional<std::size_t> index = FindCrossing(side, blocks[side], from);
    triggers_[side] = first + (index ? *index : FarthestFromMean(side, blocks[side]));
  }
  state_ = DetectState::kCaptured;
  return trigger + (capture_length_ + 1) / 2;
}

void ShockDetector::TakeCapture(const Pair<std::span<const float>>& capture, std::int64_t end) {
  const Side earlier = Trigger(kReference) <= Trigger(kMeasured) ? kReference : kMeasured;
  const Side later = earlier == kReference ? kMeasured : kReference;
  const std::int64_t trigger = Trigger(earlier);
  const std::vector<std::int64_t> shocks = FindShocks(later, capture[later], end);
  for (const std::int64_t shock : shocks) {
    if (std::abs(shock - trigger) < std::abs(Trigger(later) - trigger)) triggers_[later] = shock;
  }
  if (!shocks.empty()) return;

  // Its farthest sample may be that of a neighbour: it is looked for halfway to those.
  const std::int64_t first = end - std::ssize(capture[later]);
  std::int64_t from = first;
  std::int64_t to = end;
  for (const std::int64_t shock : FindShocks(earlier, capture[earlier], end)) {
    if (shock < trigger) from = std::midpoint(shock, trigger);
    if (shock > trigger) to = std::min(to, std::midpoint(trigger, shock));
  }
  if (from == first && to == end) return;
  triggers_[later] = from + FarthestFromMean(later, capture[later].subspan(from - first, to - from));
}

void ShockDetector::Restart() {
  state_ = DetectState::kLearning;
  triggers_ = {};
  armed_from_ = last_end_;
}

void ShockDetector::Learn(const Pair<std::span<const float>>& blocks, std::int64_t first) {
  for (const Side side : kSides) {
    const Quiet quiet = LeaveShocksOut(blocks[side], rule_.min_levels[side]);
    // One step of a converter that has been silent is no shock.
    const double over_noise = std::max(rule_.noise_factor * quiet.deviation, rule_.min_levels[side]);
    noise_[side] = {quiet.mean, quiet.deviation, rule_.levels ? (*rule_.levels)[side] : over_noise};
    armed_from_ = std::max<std::int64_t>(armed_from_, first + quiet.begin);
  }
  state_ = DetectState::kArmed;
}

bool ShockDetector::HasShock(Side side, std::span<const float> block) const {
  const dsp::Extremes<float> extremes = dsp::MinMax(block);
  return noise_[side].threshold < (double{extremes.max} - extremes.min) / 2;
}

std::optional<std::size_t> ShockDetector::FindCrossing(Side side, std::span<const float> block,
                                                       std::size_t from) const {
  const Noise& noise = noise_[side];
  for (std::size_t i = from; i < block.size(); ++i) {
    const double deviation = block[i] - noise.mean;
    if ((rule_.positive_only ? deviation : std::abs(deviation)) > noise.threshold) return i;
  }
  return std::nullopt;
}

std::vector<std::int64_t> ShockDetector::FindShocks(Side side, std::span<const float> capture, std::int64_t end) const {
  const std::size_t shortest_quiet = capture.size() / 20;
  std::vector<std::int64_t> shocks;
  std::size_t quiet_from = 0;
  for (auto i = FindCrossing(side, capture, 0); i; i = FindCrossing(side, capture, *i + 1)) {
    if (shocks.empty() || *i - quiet_from > shortest_quiet) {
      shocks.push_back(end - std::ssize(capture) + static_cast<std::int64_t>(*i));
    }
    quiet_from = *i + 1;
  }
  return shocks;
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
