#pragma once

#include <optional>
#include <vector>

#include "generators/sweepshake/profile.h"

namespace qelora::sweepshake {

/// What a test asks for at one moment.
struct Target {
  double frequency_hz = 0;
  double level_g = 0;
  Limits limits = {};
};

struct SweepSegment {
  Target from;
  Target to;
  double duration_s;
  LevelLaw level_law = LevelLaw::kExponential;
  FrequencyLaw frequency_law = FrequencyLaw::kLogarithmic;
  /// What stays constant, in place of a law of the level.
  std::optional<Quantity> constant = {};

  /// `share` runs from 0 to 1 over the segment's time.
  Target At(double share) const;
  /// What the segment asks for when it passes this frequency.
  Target AtFrequency(double hz) const;
};

/// The interval of a profile that ends at this band.
SweepSegment SegmentTo(const SweepProfile& profile, std::size_t band);

/// A profile laid out in time: the segments of one pass in the chosen direction, with the way back to its start.
class Schedule {
 public:
  static constexpr std::size_t kMostSegments = 101;

  explicit Schedule(const SweepProfile& profile);

  const std::vector<SweepSegment>& Segments() const { return segments_; }
  int Passes() const { return passes_; }
  /// After the last pass in one direction there is no way back.
  double TotalDuration() const { return total_s_; }

  /// From 0. Like `At`, it needs a profile that passes `CheckForStart`.
  int PassAt(double elapsed_s) const;
  Target At(double elapsed_s) const;
  /// Between two passes in one direction.
  bool IsWayBack(double elapsed_s) const;

 private:
  double PassDuration() const;
  void AddReturn();

  std::vector<SweepSegment> segments_;
  int passes_;
  double one_way_s_ = 0;
  double total_s_ = 0;
};

}  // namespace qelora::sweepshake
