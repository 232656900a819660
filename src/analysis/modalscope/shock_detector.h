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

/// What the first block has told of a channel, its shocks left out. The mean follows a slow drift until the next shock.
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
  /// The capture tells when the shock of the trigger reached the other channel, which may show several, or none that
  /// crosses the threshold.
  void TakeCapture(const Pair<std::span<const float>>& capture, std::int64_t end);
  /// Learns the noise anew, and drops the shock that it is following, if any.
  void Restart();

  DetectState state() const { return state_; }
  const Pair<Noise>& noise() const { return noise_; }
  /// Once the capture has been taken. A shock that doesn't cross a channel's threshold gives its highest sample there.
  std::int64_t Trigger(Side side) const { return *triggers_[side]; }

 private:
  void Learn(const Pair<std::span<const float>>& blocks, std::int64_t first);
  bool IsBeyond(Side side, float sample) const;
  /// The first sample from `from` on that is beyond the threshold.
  std::optional<std::size_t> FindCrossing(Side side, std::span<const float> block, std::size_t from) const;
  struct Peak {
    std::int64_t begin = 0;  ///< In the capture.
    float height = 0;
  };
  /// How far each sample is from the mean, in the direction that triggers if anything does.
  std::vector<float> Heights(Side side, std::span<const float> capture) const;
  std::vector<Peak> FindShocks(Side side, std::span<const float> capture) const;
  /// Of the shock that the sample belongs to; the sample itself when it is part of none.
  std::size_t BeginOfShock(Side side, std::span<const float> capture, std::size_t at) const;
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
