#pragma once

#include <chrono>
#include <cstdint>
#include <span>

#include "simulator/rig.h"

namespace qelora::simulator {

/// Marks each whole second in a stream of 32-bit samples with a time-code packet, which starts with that second's
/// frame.
class TimeCodeSource {
 public:
  /// `start` is the computer's time of frame 0, since 1970.
  TimeCodeSource(const TimeCodeClock& clock, std::chrono::nanoseconds start, double rate_hz, int channels);

  /// Takes the next samples of the stream, whose low bytes are zero.
  void Mark(std::span<std::int32_t> samples);

 private:
  long double start_s_;       ///< By the source's clock.
  double frames_per_second_;  ///< Of that clock.
  int channels_;
  std::int64_t next_second_;
  std::int64_t samples_seen_ = 0;
};

}  // namespace qelora::simulator
