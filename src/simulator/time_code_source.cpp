#include "simulator/time_code_source.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "formats/time_code.h"

namespace qelora::simulator {

TimeCodeSource::TimeCodeSource(const TimeCodeClock& clock, std::chrono::nanoseconds start, double rate_hz, int channels)
    : start_s_(std::chrono::duration<long double>(start).count() + clock.offset_s),
      frames_per_second_(rate_hz * (1 - clock.drift_ppm / 1e6)),
      channels_(channels),
      next_second_(std::llround(std::ceil(start_s_))) {}

void TimeCodeSource::Mark(std::span<std::int32_t> samples) {
  const std::int64_t begin = samples_seen_;
  const std::int64_t end = samples_seen_ += std::ssize(samples);
  for (;; ++next_second_) {
    const std::int64_t packet_begin = std::llround((next_second_ - start_s_) * frames_per_second_) * channels_;
    if (packet_begin >= end) return;
    std::array<std::int32_t, formats::kTimeCodePacketWords> packet{};
    formats::EncodeTimeCodePacket({.time_s = static_cast<std::int32_t>(next_second_)}, packet);
    const std::int64_t packet_end = packet_begin + std::ssize(packet);
    for (std::int64_t i = std::max(begin, packet_begin); i < std::min(end, packet_end); ++i) {
      samples[i - begin] |= packet[i - packet_begin];
    }
    if (packet_end > end) return;
  }
}

}  // namespace qelora::simulator
