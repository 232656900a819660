#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "dsp/crossings.h"
#include "dsp/quadrature.h"
#include "measurements/encoder_common/counting.h"
#include "measurements/encoder_common/phase_a.h"
#include "measurements/encoder_common/zero_mark.h"

namespace qelora::torsionscope {

/// The engine: finds the marks of phase A, and takes the length and the direction of each interval between two of them
/// from the phases of its fundamental, which is finer than a sample.
///
/// The phases are taken over twice the interval, so results lag behind the signal. What has waited for 0.4 s is given
/// out without its marks, which are counted later, and with the speed of the last interval, or 0 once no mark has come
/// for twice its time.
class MarkCounter {
 public:
  /// The count stays.
  void Configure(const encoder::Parameters& parameters) { parameters_ = parameters; }
  void Reset() { count_ = 0; }
  void LosePosition() { count_ = encoder::kLostPosition; }

  encoder::Reading Count(const encoder::Signals& block);

  // The samples that the last block has settled, which follow those of the block before. The position ramps from mark
  // to mark; the speed, which has a sign, is constant between two marks, and NaN before the first one after a gap.
  std::span<const float> Positions() const { return positions_; }
  std::span<const float> Speeds() const { return speeds_; }

 private:
  using Sample = std::int64_t;

  /// The fundamentals of both phases over one interval and as long again.
  struct Fundamentals {
    dsp::Component a;
    dsp::Component b;
  };

  Sample End() const { return start_ + std::ssize(a_); }
  bool IsLong(Sample length) const;
  double Position() const { return count_ / parameters_.resolution; }

  void Restart(Sample start);
  dsp::Extremes<float> Levels();
  void FindEdges(const encoder::Signals& block, const dsp::Extremes<float>& levels, bool is_first);
  void ObeyZeroMarks();
  /// Counts the oldest interval. False while its samples have not all come.
  bool CountInterval();
  /// Of the interval that begins at this entry of `edges_`; empty while its samples have not all come.
  std::optional<Fundamentals> Project(std::size_t edge);
  double RefinePeriod(Sample from, Sample to, double phase);
  int Direction(const Fundamentals& phases, double period) const;
  void HoldUntil(Sample end, float speed = 0);
  void Forget();

  encoder::Parameters parameters_;
  double rate_hz_ = 0;
  double count_ = 0;

  /// The signals from sample `start_` on.
  std::vector<float> a_;
  std::vector<float> b_;
  Sample start_ = 0;
  /// The first sample that has not been given out.
  Sample settled_ = 0;

  /// The extremes of phase A in the last second, the oldest first.
  std::deque<dsp::Extremes<float>> history_;
  encoder::PhaseA phase_a_;
  encoder::ZeroMark mark_;
  /// Rising edges of phase A; the first begins the oldest interval that has not been counted.
  std::deque<Sample> edges_;
  std::deque<Sample> zero_marks_;
  /// Where the fundamental rose through its centre, at the end of the last interval; empty after a standstill.
  std::optional<double> crossing_;

  /// Of the last interval that was counted: its length, which is 0 before the first, and its speed.
  Sample interval_ = 0;
  float speed_ = 0;

  dsp::QuadratureDetector detector_;
  std::vector<float> positions_;
  std::vector<float> speeds_;
};

}  // namespace qelora::torsionscope
