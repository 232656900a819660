#pragma once

#include <QWidget>
#include <chrono>
#include <functional>

#include "frame/channel_list.h"

/// What the programs that analyse one channel do with it besides reading it.
namespace qelora::analysis {

/// The bar "input_level", which asks for the level ten times a second while it is shown.
QWidget* NewInputLevelBar(std::function<double()> level, const QString& tool_tip);

/// How often a reader of blocks that are `step_s` apart needs to look for data. Waking up is much of what a slow
/// instrument costs; but playback waits for its slowest reader, so there it stays as usual.
std::chrono::milliseconds PollIntervalFor(double step_s, bool is_playback);

/// Whether any channel is fast enough for a time-frequency picture.
bool HasFastChannel(const frame::ChannelList& channels);

}  // namespace qelora::analysis
