#pragma once

#include <span>

namespace qelora::samplemeter {

/// The engine: the root mean square of a block that is not empty.
float Rms(std::span<const float> block);

}  // namespace qelora::samplemeter
