#pragma once

#include <span>

#include "simulator/output_line.h"
#include "simulator/port_levels.h"

namespace qelora::simulator {

/// What the terms of an input depend on besides the number of the sample.
struct SignalContext {
  double DacFramesPerSample() const { return dac_rate_hz / rate_hz; }

  double rate_hz = 0;
  double step_v = 0;  ///< One count of the converter, referred to the input.
  std::span<const OutputLine> outputs = {};
  double dac_rate_hz = 0;
  int dac_latency_frames = 0;
  PortLevels port = {};
};

}  // namespace qelora::simulator
