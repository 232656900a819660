#pragma once

#include <span>
#include <vector>

namespace qelora::sweepshake {

/// Measures how far a signal swings, also between its samples: all four that a tone of a quarter of the rate has in a
/// period may miss its crest by 30 %.
class SwingMeter {
 public:
  /// Of the rate; a tone above it can hardly be told from its mirror image.
  static constexpr double kHighestShare = 0.48;

  SwingMeter();

  /// Half the swing, within 1 % for a tone of up to `share` of the rate.
  double HalfSwing(std::span<const float> samples, double share);

 private:
  /// At index i: the taps that give the signal i steps after each sample.
  std::vector<std::vector<float>> taps_after_;
  std::vector<float> between_;
};

}  // namespace qelora::sweepshake
