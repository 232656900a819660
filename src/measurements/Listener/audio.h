#pragma once

#include <cstdint>
#include <span>

namespace qelora::listener {

inline constexpr int kFullVolume = 65535;
inline constexpr int kMiddleVolume = 32767;
inline constexpr int kLowestGain = -50;
inline constexpr int kHighestGain = 100;

struct Loudness {
  float boost = 1;   ///< Applied before the samples are clipped.
  float volume = 1;  ///< 0 to 1, applied afterwards.
};

/// The lower half of the volume slider sets the volume, and the upper half boosts up to 1000 times. Every ten positions
/// of the gain slider are a further factor of ten.
Loudness LoudnessOf(int volume_position, int gain_position, bool muted);

/// How a channel is played.
struct PlayFormat {
  int step;     ///< One in so many samples is played.
  int stretch;  ///< So many sound samples stand for each one played: an output takes no rate below 4 kHz.
  int rate_hz;  ///< of the sound
  int length;   ///< Samples played from a block of about 0.1 s; at least one.
};
PlayFormat FormatFor(double channel_rate_hz);

/// Fills `sound` from every `step`th sample; at unit boost `max_level` is full scale. NaN is silence.
void ToSound(std::span<const float> samples, int step, float max_level, Loudness loudness,
             std::span<std::int16_t> sound);

/// Fills `stretched`, a whole number of times as long as `sound`, with straight lines from `previous` through `sound`.
void Stretch(std::int16_t previous, std::span<const std::int16_t> sound, std::span<std::int16_t> stretched);

}  // namespace qelora::listener
