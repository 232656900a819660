#pragma once

#include <array>
#include <optional>
#include <span>

#include "automation/mainsnotch/mains_tracker.h"

namespace qelora::mainsnotch {

struct Lengths {
  /// The steps from which the frequency is estimated.
  std::size_t frequency_steps;
  /// The time over which the hum's shape is averaged; at least half a second is, and at most the block.
  double averaging_s;
};

/// Takes the mains and all its harmonics out of a signal: averages whole periods into the shape of one, and subtracts
/// that.
class Notch {
 public:
  /// Blocks have `block_length` samples, and each ends `step` samples after the one before.
  Notch(double rate_hz, std::size_t block_length, std::size_t step);

  /// The samples that a block has beyond the one before it.
  std::span<float> NewPart(std::span<float> block) const { return block.last(std::min(step_, block.size())); }

  /// Cleans the new part in place. Empty, and the block as it was, while the mains' frequency is unknown or their shape
  /// would rest on a sample that is not finite.
  std::optional<Mains> Clean(std::span<float> block, const Lengths& lengths);
  /// For a block that does not follow the last one that was cleaned.
  void Reset() { tracker_.Reset(); }

 private:
  static constexpr int kShapePoints = 2000;

  void AverageShape(std::span<const float> signal, double period);
  void SubtractShape(std::span<float> signal, double period) const;

  double rate_hz_;
  std::size_t step_;
  MainsTracker tracker_;
  /// One period without its mean, backwards from the newest sample; the last point repeats the first.
  std::array<double, kShapePoints + 1> shape_{};
};

}  // namespace qelora::mainsnotch
