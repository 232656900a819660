#pragma once

#include <complex>
#include <span>

#include "analysis/common/options.h"

namespace qelora::analysis {

/// How one block enters the running averages. Use the same step for all averages that belong together.
struct AveragingStep {
  float old_weight = 0;  ///< 0 when the block begins an average: what was there is then dropped, even a NaN.
  float new_weight = 1;
  bool completes = true;  ///< Whether the average is ready to be shown after this block.

  void Apply(std::span<float> average, std::span<const float> block) const;
  void Apply(std::span<std::complex<float>> average, std::span<const std::complex<float>> block) const;
};

/// Counts the blocks of an average. A linear one is the mean of the whole number of blocks nearest to the averaging
/// time. An exponential one rises from zero, completes with every block, and forgets nine tenths in the averaging time.
class Averager {
 public:
  /// `step_s` is the time from one block to the next.
  Averager(Averaging kind, double time_s, double step_s);

  AveragingStep Next();
  /// Makes the next block begin a new average.
  void Restart() { blocks_taken_ = 0; }

  /// The time from one completed average to the next.
  double PeriodSeconds() const { return period_s_; }

 private:
  Averaging kind_;
  int blocks_in_average_;
  double decay_;
  double period_s_;
  int blocks_taken_ = 0;
};

}  // namespace qelora::analysis
