#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <span>

#include "dsp/crossings.h"
#include "dsp/statistics.h"
#include "frame/block_reader.h"
#include "measurements/encoder_common/parameters.h"

/// What an engine that counts an encoder's marks takes and gives.
namespace qelora::encoder {

inline bool IsOnlyNoise(std::span<const float> block, const dsp::Extremes<float>& swing, frame::ChannelLevels levels) {
  return dsp::MayBeHum(swing, levels.max) || dsp::IsStandstill(block, swing, levels.max, levels.min);
}

/// One block of an encoder's signals, all of one length and not empty. One that is not used is not looked at.
struct Signals {
  std::span<const float> a;
  std::span<const float> b = {};
  std::span<const float> mark = {};
  double rate_hz = 0;
  /// Whether the block follows the previous one without a gap, and with the same signals in use.
  bool continues = false;
  /// The number of its first sample.
  std::int64_t start = 0;
  frame::ChannelLevels a_levels = {};
  frame::ChannelLevels mark_levels = {};
};

/// The position when marks may have passed uncounted. It stays so, whatever is counted on, until a reset.
inline constexpr double kLostPosition = std::numeric_limits<double>::quiet_NaN();

struct Reading {
  double position = 0;
  /// Units a second, whatever the direction.
  double speed = 0;
  /// The levels of phase A between which the edges were last looked for.
  dsp::Extremes<float> levels;
  /// By so many samples the engine's positions and speeds end before the block does.
  std::int64_t pending = 0;
};

/// The levels that the user has set, in whichever order.
inline dsp::Extremes<float> StoredLevels(const Parameters& parameters) {
  const auto [low, high] = std::minmax(parameters.lower_threshold, parameters.upper_threshold);
  return {low, high};
}

}  // namespace qelora::encoder
