#pragma once

#include <span>
#include <vector>

#include "generators/common/shocks/engine/inverse_response.h"

namespace qelora::shock {

/// The drive in mV, at four times the pulse's rate, that makes the shaker play it. Its first and last eighths fade.
/// Slower motions than of `longest_cycle` samples are not forced on a table whose suspension resists them.
std::vector<float> SynthesiseDrive(std::span<const float> pulse, const shaker::InverseResponse& inverse,
                                   std::size_t longest_cycle);

}  // namespace qelora::shock
