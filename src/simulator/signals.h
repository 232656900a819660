#pragma once

#include <cstdint>
#include <span>

#include "simulator/output_line.h"
#include "simulator/rig.h"

namespace qelora::simulator {

/// What the terms of an input depend on besides the number of the sample.
struct SignalContext {
  double rate_hz = 0;
  double step_v = 0;  ///< One count of the converter, referred to the input.
  std::span<const OutputLine> outputs = {};
  double dac_rate_hz = 0;
  int dac_latency_frames = 0;
};

/// The voltage of an input from sample `first` on. It does not depend on how the samples are split among calls.
void RenderInput(const Input& input, const SignalContext& context, std::int64_t first, std::span<double> volts);

}  // namespace qelora::simulator
