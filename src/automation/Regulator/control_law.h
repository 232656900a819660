#pragma once

#include <optional>

#include "automation/Regulator/settings.h"

namespace qelora::regulator {

/// What a law asks of the output in one step. Each kind of output takes what it can follow.
struct Drive {
  /// A digital line is high; only the two-position law asks for that.
  bool line_high = false;
  /// Of a plain DAC output, and the peak of a sine; in mV.
  double level = 0;
  double sine_peak = 0;
  /// The share of its period that a DAC's square wave is high, or a module's PWM channel on.
  double duty = 0;
  /// Whether that of the wave is the period's end.
  bool wave_ends_high = false;

  /// For the window: the lamp, and the output as a share of its highest level.
  bool lamp = false;
  double shown_share = 0;
};

/// The two-position law and the incremental PID law, with their memory. One step is `kStepS` long.
class ControlLaw {
 public:
  Drive Step(const Settings& settings, double measured, double set_value);
  /// Clears the PID law's memory. The relay stays as it is.
  void Restart() { pid_ = {}; }

 private:
  Drive StepTwoPosition(const Settings& settings, double error);
  Drive StepPid(const Settings& settings, double error);

  struct {
    double output = 0;
    double error = 0;  ///< smoothed
    double change = 0;
  } pid_;
  std::optional<bool> relay_;  ///< empty until the error first leaves the band
};

}  // namespace qelora::regulator
