#pragma once

#include <optional>

#include "automation/common/block_clock.h"

namespace qelora::chanmath {

/// In samples of the faster channel.
inline constexpr int kLongestBlock = 10'000'000;

/// How two channels are read side by side.
struct Pairing {
  automation::Step step;
  /// Of the second channel.
  int decade_b;

  bool operator==(const Pairing&) const = default;
};

/// Nothing when the rates lie so far apart that a block with a sample of the one is too long for the other.
std::optional<Pairing> PairUp(float rate_a_hz, float rate_b_hz);

}  // namespace qelora::chanmath
