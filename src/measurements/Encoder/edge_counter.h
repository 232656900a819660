#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "dsp/crossings.h"
#include "dsp/statistics.h"
#include "measurements/encoder_common/counting.h"
#include "measurements/encoder_common/own_levels.h"
#include "measurements/encoder_common/parameters.h"
#include "measurements/encoder_common/phase_a.h"
#include "measurements/encoder_common/zero_mark.h"

namespace qelora::encoder {

/// The engine: counts the edges of phase A, up or down as phase B says, from the last reset or reference mark.
class EdgeCounter {
 public:
  /// The count stays. Automatic thresholds that are switched off forget phase B's levels.
  void Configure(const Parameters& parameters) {
    parameters_ = parameters;
    if (!parameters_.auto_threshold) b_levels_ = {};
  }
  void Reset() { marks_ = 0; }
  void LosePosition() { marks_ = kLostPosition; }

  Reading Count(const Signals& block);

  // The last block, sample by sample. The position ramps from edge to edge; the speed, which has a sign, is that of the
  // last interval between two edges, and 0 once twice its time has passed without another. It is NaN before the first
  // edge after a gap.
  std::span<const float> Positions() const { return positions_; }
  std::span<const float> Speeds() const { return speeds_; }

 private:
  /// What a block has counted so far.
  struct Edges {
    int count = 0;
    std::ptrdiff_t first = 0;
    std::ptrdiff_t last = 0;
  };

  dsp::Extremes<float> LevelsOf(const Signals& block);
  Edges Scan(const Signals& block, double b_centre);
  void CountEdge(std::ptrdiff_t sample, double marks, double rate_hz, Edges& edges);
  double MeanSpeed(const Edges& edges, double rate_hz) const;
  double MarksPerEdge() const { return parameters_.use_b ? 0.5 : 1; }
  double Position() const { return marks_ / parameters_.resolution; }

  Parameters parameters_;
  double marks_ = 0;
  PhaseA phase_a_;
  float last_sample_ = 0;  ///< Of phase A.
  OwnLevels b_levels_;
  ZeroMark mark_;
  /// Counted from the start of the present block; negative when it lies in an earlier one, and empty before the first.
  std::optional<std::ptrdiff_t> previous_edge_;
  /// Of the interval that it ended; 0 and NaN when it was the first.
  std::ptrdiff_t interval_ = 0;
  float speed_ = 0;
  std::vector<float> positions_;
  std::vector<float> speeds_;
};

}  // namespace qelora::encoder
