#pragma once

#include <cstddef>
#include <optional>
#include <span>

#include "dsp/crossings.h"

namespace qelora::syncaverage {

/// The triggers in one block of the reference. A trigger is the last sample before an edge that still lies beyond the
/// band on the side from which the edge comes.
class Triggers {
 public:
  /// The block must outlive this.
  Triggers(std::span<const float> reference, const dsp::Thresholds& band, dsp::Edge edge)
      : reference_(reference), edge_(edge), band_(band) {}

  std::optional<std::size_t> Newest() const;
  /// The periods from one trigger to a later one. Without `from`, they begin at the last trigger before the block.
  int CountPeriods(std::optional<std::size_t> from, std::size_t to) const;

 private:
  std::span<const float> reference_;
  dsp::Edge edge_;
  dsp::Thresholds band_;
};

}  // namespace qelora::syncaverage
