#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "frame/channel_list.h"
#include "graphs/stripchart/settings.h"

namespace qelora::stripchart {

/// Whether nobody has named the input: the server then does, by its module's present place.
bool IsNamedByPlace(const frame::ChannelInfo& channel);

/// Remembers the rows' channels, so that a row keeps its name, its points and its log while its channel is away.
class KnownChannels {
 public:
  /// The present list followed by those of the rows' channels that are not in it, as they were last seen; one that
  /// never was has only its identity. The rows of `settings` are moved there. While a record plays, each stays on the
  /// record's channel at its place. `measured` tells the first rows' channels from their twins.
  frame::ChannelList Complete(Settings& settings, const frame::ChannelList& present,
                              std::span<const frame::AwaitedChannel> measured = {});

 private:
  frame::ChannelInfo LastSeen(const dataport::ChannelRef& channel) const;

  std::vector<frame::ChannelInfo> seen_;
};

}  // namespace qelora::stripchart
