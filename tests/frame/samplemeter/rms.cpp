#include "samplemeter/rms.h"

#include <cmath>

#include "dsp/statistics.h"

namespace qelora::samplemeter {

float Rms(std::span<const float> block) {
  return std::sqrt(dsp::SumOfSquares(block) / block.size());
}

}  // namespace qelora::samplemeter
