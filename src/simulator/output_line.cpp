#include "simulator/output_line.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace qelora::simulator {

OutputLine::OutputLine(std::int64_t frames)
    : volts_(std::bit_ceil(static_cast<std::uint64_t>(frames))), mask_(std::ssize(volts_) - 1) {}

void OutputLine::Play(std::int64_t end, double attenuation) {
  for (end = std::min(end, queued_); played_ < end; ++played_) volts_[played_ & mask_] *= attenuation;
}

double OutputLine::At(double frame) const {
  const double whole = std::floor(frame);
  const auto before = static_cast<std::int64_t>(whole);
  return std::lerp(Played(before), Played(before + 1), frame - whole);
}

}  // namespace qelora::simulator
