#pragma once

#include <span>

#include "dsp/crossings.h"
#include "frame/block_reader.h"

namespace qelora::measurements {

/// One channel's part of a block, for an engine that gives no value without a signal.
struct Signal {
  std::span<const float> samples;
  /// A constant, or the amplitude of one frequency, is a signal only above this.
  double noise = 0;
};

inline Signal SignalIn(const frame::Block& block, int place) {
  const frame::ChannelLevels levels = block.levels[place];
  return {block.samples[place], dsp::NoiseGate(levels.max, levels.min)};
}

/// The same for a signal of direct current.
inline Signal ConstantIn(const frame::Block& block, int place) {
  const frame::ChannelLevels levels = block.levels[place];
  return {block.samples[place], dsp::OffsetGate(levels.max, levels.min)};
}

}  // namespace qelora::measurements
