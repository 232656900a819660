#pragma once

#include <cstdint>
#include <span>

#include "analysis/eventtrigger/shift_buffer.h"
#include "dsp/statistics.h"

namespace qelora::eventtrigger {

/// One curve of the monitoring mode: the smallest and the largest of every so many samples, far back in time.
class MonitoredCurve {
 public:
  /// The extremes of each point start from `start`, and so always reach it.
  MonitoredCurve(int points, int compression, dsp::Extremes<float> start);

  /// Takes samples that begin with number `first`. Time that has been skipped becomes empty points, and a step back
  /// by more than a point clears the curve. True when there is a new point.
  bool Add(std::int64_t first, std::span<const float> samples);
  /// For when samples are counted anew: what was sample `zero` until now is number 0.
  void CountFrom(std::int64_t zero) { next_ -= zero; }

  std::span<const float> Minima() const { return minima_.Values(); }
  std::span<const float> Maxima() const { return maxima_.Values(); }
  /// The sample after the newest point.
  std::int64_t End() const { return next_ - gathered_; }
  std::int64_t Next() const { return next_; }

 private:
  void JumpTo(std::int64_t sample);

  int compression_;
  dsp::Extremes<float> start_;
  CShiftBuffer minima_;
  CShiftBuffer maxima_;
  dsp::Extremes<float> point_;
  int gathered_ = 0;
  std::int64_t next_ = 0;
};

}  // namespace qelora::eventtrigger
