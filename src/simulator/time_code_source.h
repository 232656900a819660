#pragma once

#include <cstdint>
#include <span>

namespace qelora::simulator {

/// Marks each whole second in a stream of 32-bit samples with a time-code packet, which starts with that second's
/// frame.
class TimeCodeSource {
 public:
  /// `start_s` is the time of frame 0 in seconds since 1970.
  TimeCodeSource(long double start_s, double rate_hz, int channels);

  /// Takes the next samples of the stream, whose low bytes are zero.
  void Mark(std::span<std::int32_t> samples);

 private:
  long double start_s_;
  double rate_hz_;
  int channels_;
  std::int64_t next_second_;
  std::int64_t samples_seen_ = 0;
};

}  // namespace qelora::simulator
