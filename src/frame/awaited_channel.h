#pragma once

#include <cstdint>

#include "frame/channel_list.h"

namespace qelora::frame {

/// The channel that a program is on which lets nothing stand in for it, and which may read its own channels. The
/// settings hold its index and identity, and `Find` makes them valid: while a record plays, the index is that of the
/// played channel at its place. One that is chosen in a record lasts as long as the record. The server's demonstration
/// is nobody's choice: when modules come, the channel is theirs at its place.
class AwaitedChannel {
 public:
  const dataport::ChannelRef& live() const { return live_; }

  /// The index moves to where the channel now stands, never to its twin; while it is away that is -1 if need be. What
  /// has just been chosen is found by its identity, or without one by its index.
  void Find(std::int32_t& index, std::int32_t& id, const ChannelList& channels) const;
  /// To be called with what is measured from now on.
  void Follow(int index, std::int32_t id, const ChannelList& channels);
  /// What has been listed beside the channel is a twin, and may not take its place later.
  void NoteTwins(const ChannelList& channels);

  /// For a dialog: the user chose by the list `shown`, which may have shifted since.
  void Choose(int index, const ChannelList& shown);
  /// For a block from outside, before it is made valid.
  void Take(int index, std::int32_t id);
  /// For a block that is to be stored, as a record's places mean nothing afterwards.
  void Name(std::int32_t& index, std::int32_t& id, const ChannelList& channels) const;

 private:
  dataport::ChannelRef live_;  ///< Without a number until it is certain.
  std::int32_t place_ = 0;     ///< Where it stood in the live list.
  std::int32_t index_ = 0;     ///< In the settings in use.
  bool is_played_ = false;     ///< Those are on a record's channel, which was chosen there.
};

}  // namespace qelora::frame
