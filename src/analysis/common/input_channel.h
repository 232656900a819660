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

/// For a validator, before `ChannelList::Resolve`. An index that differs from the one `in_use` is a new choice; one
/// that does not follows its channel through a change of the server's list. But a new identity names its channel
/// wherever that stands now: the settings file or the panel may have had it since another day.
template <typename Settings>
void TrustChangedIndex(Settings& settings, const Settings& in_use, const frame::ChannelList& channels) {
  if (settings.channel_id != in_use.channel_id && channels.Find(settings.channel_id)) return;
  settings.channel_id = settings.channel == in_use.channel ? in_use.channel_id : frame::kUnknownChannelId;
}

}  // namespace qelora::analysis
