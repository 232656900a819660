#pragma once

#include <span>

#include "automation/Regulator/control_law.h"

namespace qelora::regulator {

/// Turns drives into the samples of a DAC output: a level, a square wave or a sine, whose phase runs on across blocks.
class Waveform {
 public:
  void Render(const Settings& settings, const Drive& drive, double rate_hz, std::span<float> millivolts);
  void Restart() { phase_ = 0; }

 private:
  double phase_ = 0;  ///< in periods, from 0 to 1
};

}  // namespace qelora::regulator
