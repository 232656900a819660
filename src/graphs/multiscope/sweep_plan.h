#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "graphs/common/time_base.h"
#include "graphs/multiscope/settings.h"

namespace qelora::multiscope {

struct TriggerPlan {
  int window = 0;
  Slope slope = Slope::kRising;
  /// Samples of the sweep from the crossing on.
  int after = 0;
  /// Samples in which a crossing is looked for.
  int searched = 0;
};

/// Which signals are read, and when. Where the channels stand in the server's list does not count.
struct Sources {
  std::vector<dataport::ChannelRef> channels;
  /// Whether the first window shows the records of a pulse channel. Windows of the other kind are left out.
  bool pulses = false;
  /// Of the first window's channel.
  float full_rate_hz = 0;
  int decade = 0;
  double period_s = 1;

  bool operator==(const Sources&) const = default;
};

/// What the settings come to on the present channels.
struct SweepPlan {
  /// Where the windows' channels stand.
  std::vector<int> indexes;
  Sources sources;
  graphs::TimeBase base;
  std::optional<TriggerPlan> trigger;
};

/// `settings` must be valid, but for an interval that is too long.
SweepPlan PlanSweeps(const Settings& settings, const frame::ChannelList& channels);

}  // namespace qelora::multiscope
