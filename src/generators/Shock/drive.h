#pragma once

#include <span>
#include <vector>

#include "generators/common/shocks/engine/inverse_response.h"

namespace qelora::shock {

/// The drive in mV, at four times the pulse's rate, that makes the shaker play it. Before any calibration it is 1.13
/// times too strong at 25 kHz. Its first and last eighths fade.
std::vector<float> SynthesiseDrive(std::span<const float> pulse, const shaker::InverseResponse& inverse);

}  // namespace qelora::shock
