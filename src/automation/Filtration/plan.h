#pragma once

#include <optional>
#include <vector>

#include "automation/Filtration/chain.h"
#include "automation/Filtration/settings.h"
#include "automation/common/source.h"
#include "frame/result_channel.h"

namespace qelora::filtration {

/// What a filter's record comes to among the server's channels.
struct FilterPlan {
  automation::Source source;
  QString source_name;
  /// The filter that publishes the source, if one does.
  std::optional<int> upstream;
  /// The channel from outside whose time the filter keeps.
  int root_channel = 0;
  Design design;
  frame::ChannelDescription output = {};
};

/// One for each filter. A source that is another filter's output counts as what it is about to become. A filter
/// whose signal is away gets a source with a rate of 0, and keeps the design at which it last published.
std::vector<FilterPlan> PlanFilters(const Settings& settings, const frame::ChannelList& channels);

}  // namespace qelora::filtration
