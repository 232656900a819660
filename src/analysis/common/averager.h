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
  /// Makes the first block of an exponential average add to what is there, as if the average had been running.
  void Continue() { blocks_taken_ = 1; }
  /// `Restart` for a linear average only. An exponential one goes on: begun anew, it would dip.
  void RestartPeriod() {
    if (kind_ == Averaging::kLinear) Restart();
  }
  /// Says when the next block ends, and how long it is. The modules may pause more often than a long average ends, so a
  /// linear one goes on after a gap that is shorter than itself. After a longer one it begins anew, as it does when the
  /// time has been set back.
  void MoveTo(double end_s, double length_s);
  /// Takes another averaging time. The average goes on; a linear one ends with the next block if it is already longer
  /// than that.
  void SetTime(double time_s);

  /// The time from one completed average to the next.
  double PeriodSeconds() const { return kind_ == Averaging::kLinear ? blocks_in_average_ * step_s_ : step_s_; }

 private:
  Averaging kind_;
  double step_s_;
  int blocks_in_average_ = 1;
  double decay_ = 0;
  int blocks_taken_ = 0;
  int divisor_ = 1;  ///< What the sum of the blocks taken is divided by at present.
  double last_end_s_ = 0;
};

}  // namespace qelora::analysis
