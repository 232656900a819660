#pragma once

#include <optional>

#include "analysis/common/level_axis.h"
#include "analysis/common/options.h"
#include "frame/channel_list.h"

namespace qelora::analysis {

/// The levels that an octave analyser shows of a channel. In decibels: from 20 dB below its smallest step to its full
/// scale.
LevelAxis BandLevelAxis(const frame::ChannelInfo& channel, YScale y_scale);

/// The level to which lower ones are raised: the bottom of that axis. An integrated or differentiated spectrum has
/// none.
std::optional<float> BandLevelFloor(const frame::ChannelInfo& channel, YScale y_scale, Integration integration);

}  // namespace qelora::analysis
