#pragma once

#include <span>

#include "generators/common/control/channel_setup.h"

/// A sensor whose converter clips reads too low, and a loop that believes it drives the shaker ever harder.
namespace qelora::shaker {

/// So few clipped samples leave a level as it is.
inline constexpr double kHarmlessClipping = 0.01;

/// Whether more than that share of the sensor's samples lie where its converter clips.
bool IsOverloaded(Port& port, ChannelId sensor, std::span<const float> samples,
                  double tolerated_share = kHarmlessClipping);

/// The alarm for it.
JournalEntry OverloadOf(const CHANNELINFO& sensor);

}  // namespace qelora::shaker
