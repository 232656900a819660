#include "measurements/Listener/audio.h"

#include <algorithm>
#include <cmath>

namespace qelora::listener {
namespace {

constexpr double kMostBoost = 1000;
constexpr double kFastestPlayedHz = 40'000;
/// No module is as fast, but a channel from the network may claim any rate.
constexpr double kFastestChannelHz = 1e9;
constexpr double kSlowestSoundHz = 4000;
constexpr double kThinnedRateHz = 25'000;
constexpr int kBlocksPerSecond = 10;
constexpr double kFullScale = 32768;

double Clip(double level) {
  if (std::isnan(level)) return 0;
  return std::clamp(std::trunc(level), 1 - kFullScale, kFullScale - 1);
}

}  // namespace

Loudness LoudnessOf(int volume_position, int gain_position, bool muted) {
  const double upper_half = std::max(volume_position - kMiddleVolume, 0) / double{kFullVolume - kMiddleVolume};
  const double boost = std::max(1.0, kMostBoost * std::pow(upper_half, 4));
  return {.boost = static_cast<float>(boost * std::pow(10, gain_position / 10.0)),
          .volume = muted ? 0 : std::min(2.0f * volume_position / kFullVolume, 1.0f)};
}

PlayFormat FormatFor(double channel_rate_hz) {
  channel_rate_hz = std::min(channel_rate_hz, kFastestChannelHz);
  const int step = channel_rate_hz > kFastestPlayedHz ? static_cast<int>(channel_rate_hz / kThinnedRateHz) : 1;
  const double played_hz = channel_rate_hz / step;
  const int stretch = static_cast<int>(std::ceil(kSlowestSoundHz / std::max(played_hz, 1.0)));
  return {.step = step,
          .stretch = stretch,
          .rate_hz = static_cast<int>(played_hz * stretch),
          .length = std::max(static_cast<int>(played_hz / kBlocksPerSecond), 1)};
}

void ToSound(std::span<const float> samples, int step, float max_level, Loudness loudness,
             std::span<std::int16_t> sound) {
  const double scale = kFullScale * loudness.boost / max_level;
  for (std::size_t i = 0; i < sound.size(); ++i) {
    sound[i] = static_cast<std::int16_t>(std::lround(Clip(samples[i * step] * scale) * loudness.volume));
  }
}

void Stretch(std::int16_t previous, std::span<const std::int16_t> sound, std::span<std::int16_t> stretched) {
  const auto times = static_cast<int>(stretched.size() / sound.size());
  auto out = stretched.begin();
  for (const std::int16_t next : sound) {
    for (int i = 1; i <= times; ++i) *out++ = static_cast<std::int16_t>(previous + (next - previous) * i / times);
    previous = next;
  }
}

}  // namespace qelora::listener
