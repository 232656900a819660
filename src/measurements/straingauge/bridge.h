#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "dsp/quadrature.h"
#include "measurements/straingauge/calibration.h"
#include "measurements/straingauge/settings.h"

namespace qelora::straingauge {

/// The engine: turns blocks of a bridge's output, and of its excitation, into physical values.
class Bridge {
 public:
  /// A reset stays as it is. Another scale begins the smoothing anew, as does another table.
  void Configure(const Settings& settings);
  void SetTable(CalibrationTable table);
  /// The next value stands for itself, and is not blended with those before it.
  void SmoothAnew() { restart_smoothing_ = true; }
  /// While it is on, values are the bare readings that a calibration table lists. It also undoes a reset.
  void SetCalibrating(bool calibrating);
  bool IsCalibrating() const { return calibrating_; }
  /// Shifts all further values so that the present load reads `target`.
  void ResetTo(double target);

  /// The values of a block: one, or one for each smoothing time when that is shorter than the step. They last until
  /// the next call. `excitation` is looked at only for a relative reading, and is then as long as `output`; while it is
  /// no more than `noise`, values are NaN.
  std::span<const float> Measure(std::span<const float> output, std::span<const float> excitation, double noise = 0);

  /// Follows the mean value of each block with a time constant of 14 blocks. NaN when that is.
  double Smoothed() const { return smoothed_load_ + smoothed_offset_; }
  /// The samples of the carrier's unfinished period, by which the next block should be longer.
  std::size_t Carry() const { return carry_; }
  /// The largest value to be expected of a bridge whose output reaches `largest_output`.
  double FullScale(double largest_output) const;

 private:
  std::size_t CountPieces(std::size_t length) const;
  /// Volts, or volts per volt, in a stretch of the block. The detector must be tuned.
  double ReadStretch(std::span<const float> output, std::span<const float> excitation, double noise) const;
  /// What a reading means, without the offset.
  double LoadOf(double reading) const;

  Settings settings_;
  CalibrationTable table_;
  bool calibrating_ = false;
  dsp::QuadratureDetector detector_;
  std::size_t carry_ = 0;
  std::vector<float> values_;

  // A value is load plus offset. They are smoothed apart, so that a reset is right while the last one still settles.
  double offset_ = 0;
  double smoothed_load_ = 0;
  double smoothed_offset_ = 0;
  bool restart_smoothing_ = true;
  /// Of a reset that waits for the first value after that.
  std::optional<double> awaited_target_;
};

}  // namespace qelora::straingauge
