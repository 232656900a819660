#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "analysis/modalscope/pair.h"

namespace qelora::modalscope {

enum class DetectState { kLearning, kArmed, kTriggered, kCaptured };

struct TriggerRule {
  /// Without them a threshold is `noise_factor` times the deviation of the noise.
  std::optional<Pair<double>> levels = {};
  double noise_factor = 10;
  bool positive_only = false;
  /// What each channel can resolve; 0 when that is not known.
  Pair<double> min_levels = {};

  bool operator==(const TriggerRule&) const = default;
};

/// What the first block has told of a channel, its shocks left out.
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
  /// The capture tells when the shock of the earlier trigger reached the other channel, which may have triggered on
  /// another one: that had reached it before the noise was learnt, or never crosses the threshold there.
  void TakeCapture(const Pair<std::span<const float>>& capture, std::int64_t end);
  /// Learns the noise anew, and drops the shock that it is following, if any.
  void Restart();

  DetectState state() const { return state_; }
  const Pair<Noise>& noise() const { return noise_; }
  /// When captured. A channel that never crosses its threshold gives its sample farthest from the mean.
  std::int64_t Trigger(Side side) const { return *triggers_[side]; }

 private:
  void Learn(const Pair<std::span<const float>>& blocks, std::int64_t first);
  /// Whether half the block's range is beyond the threshold.
  bool HasShock(Side side, std::span<const float> block) const;
  /// The first sample from `from` on that is beyond the threshold.
  std::optional<std::size_t> FindCrossing(Side side, std::span<const float> block, std::size_t from) const;
  /// Where the shocks of a capture begin. One may ring across the threshold.
  std::vector<std::int64_t> FindShocks(Side side, std::span<const float> capture, std::int64_t end) const;
  std::size_t FarthestFromMean(Side side, std::span<const float> block) const;
  std::int64_t EarlierTrigger() const;

  TriggerRule rule_;
  int capture_length_;
  DetectState state_ = DetectState::kLearning;
  Pair<Noise> noise_ = {};
  Pair<std::optional<std::int64_t>> triggers_ = {};
  std::int64_t last_end_ = 0;
  /// Samples before it belong to a shock that has been dropped, or began before the noise was learnt.
  std::int64_t armed_from_ = 0;
};

}  // namespace qelora::modalscope
