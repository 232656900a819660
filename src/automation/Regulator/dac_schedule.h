#pragma once

#include <cstdint>

namespace qelora::regulator {

/// Where each step goes in the time of a DAC output: a lead ahead of the time at which it was measured, and joined to
/// the step before.
///
/// A step is queued to play on for `kHeldSteps` more, which the next ones write over. So a program that is held up for
/// a moment neither silences the output nor needs a longer lead, which is dead time in the loop. The lead grows when
/// that is not enough, and is given up again little by little.
class DacSchedule {
 public:
  static constexpr int kHeldSteps = 2;
  /// A block that starts so far ahead is in time for every module.
  static constexpr double kLeastLeadS = 0.25;

  struct Block {
    std::int64_t first;
    std::int64_t end;
    std::int64_t held_end;
  };

  /// For a step that was measured up to `time_s`, when the output has come to `output_s`.
  Block Place(double time_s, double output_s, float rate_hz);
  /// Whether the block that was placed last was out of the output's time.
  void NoteResult(bool was_refused);

 private:
  static constexpr double kFirstLeadS = 0.5;

  double lead_s_ = kFirstLeadS;
  /// The longest lead that a step has needed of late.
  double needed_s_ = 0;
  /// How far the output is ahead of the next step's measurement.
  double behind_s_ = 0;
  int late_steps_ = 0;  ///< in a row
  std::int64_t end_ = 0;
};

}  // namespace qelora::regulator
