#include "analysis/eventtrigger/monitor.h"

#include <algorithm>
#include <limits>

namespace qelora::eventtrigger {

MonitoredCurve::MonitoredCurve(int points, int compression, dsp::Extremes<float> start)
    : compression_(compression), start_(start), minima_(points), maxima_(points), point_(start) {}

bool MonitoredCurve::Add(std::int64_t first, std::span<const float> samples) {
  if (first != next_) JumpTo(first);
  next_ += std::ssize(samples);
  bool has_new_point = false;
  while (!samples.empty()) {
    const std::span<const float> piece = samples.first(std::min<std::size_t>(samples.size(), compression_ - gathered_));
    samples = samples.subspan(piece.size());
    const dsp::Extremes<float> extremes = dsp::MinMax(piece);
    point_ = {std::min(point_.min, extremes.min), std::max(point_.max, extremes.max)};
    gathered_ += static_cast<int>(piece.size());
    if (gathered_ < compression_) break;

    minima_.Shift(1)[0] = point_.min;
    maxima_.Shift(1)[0] = point_.max;
    point_ = start_;
    gathered_ = 0;
    has_new_point = true;
  }
  return has_new_point;
}

void MonitoredCurve::JumpTo(std::int64_t sample) {
  const std::int64_t points = std::ssize(Minima());
  const std::int64_t skipped = (sample - End() + compression_ / 2) / compression_;
  for (CShiftBuffer* curve : {&minima_, &maxima_}) {
    std::ranges::fill(curve->Shift(skipped < 0 ? points : std::min(skipped, points)),
                      std::numeric_limits<float>::quiet_NaN());
  }
  point_ = start_;
  gathered_ = 0;
  next_ = sample;
}

}  // namespace qelora::eventtrigger
