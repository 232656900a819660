#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "analysis/modalscope/pair.h"

namespace qelora::modalscope {

enum class DetectState { kLearning, kArmed, kTriggered, kCaptured };

struct TriggerRule {
  /// Without them a threshold is `noise_factor` times the deviation of the noise.
  std::optional<Pair<double>> levels = {};
  double noise_factor = 10;
  bool positive_only = false;

  bool operator==(const TriggerRule&) const = default;
};

/// What the first block has told of a channel.
struct Noise {
  double mean = 0;
  double deviation = 0;
  double threshold = 0;
};

/// Learns the noise of two channels from a block, and then looks for a shock in either. Blocks may overlap.
/// Positions are in samples.
class ShockDetector {
 public:
  ShockDetector(const TriggerRule& rule, int capture_length) : rule_(rule), capture_length_(capture_length) {}

  /// Takes the blocks that end before sample `end`. Returns the end of the capture, which has the earlier trigger in
  /// its middle, once that lies in the past.
  std::optional<std::int64_t> Process(const Pair<std::span<const float>>& blocks, std::int64_t end);
  /// Drops the shock that it is following, if any, and is armed for the next.
  void Rearm();

  DetectState state() const { return state_; }
  const Pair<Noise>& noise() const { return noise_; }
  /// When captured. A channel that has not triggered gives its sample farthest from the mean.
  std::int64_t Trigger(Side side) const { return *triggers_[side]; }

 private:
  void Learn(const Pair<std::span<const float>>& blocks);
  /// The first sample from `from` on that is beyond the threshold, if half the block's range is.
  std::optional<std::size_t> FindShock(Side side, std::span<const float> block, std::size_t from) const;
  std::size_t FarthestFromMean(Side side, std::span<const float> block) const;
  std::int64_t EarlierTrigger() const;

  TriggerRule rule_;
  int capture_length_;
  DetectState state_ = DetectState::kLearning;
  Pair<Noise> noise_ = {};
  Pair<std::optional<std::int64_t>> triggers_ = {};
  std::int64_t last_end_ = 0;
  /// Samples before it belong to a shock that has been dropped.
  std::int64_t armed_from_ = 0;
};

}  // namespace qelora::modalscope
