#pragma once

#include <QStringList>
#include <cstdint>
#include <optional>
#include <vector>

#include "server/acqserver/rings/channel_rings.h"

namespace qelora::acqserver {

enum class Source { kInput, kOutput, kDemo, kFile, kPublisher };

/// What a block of rings belongs to.
struct ChannelKey {
  Source source;
  std::int32_t id;

  bool operator==(const ChannelKey&) const = default;
};

/// One entry of the list, before it is written into the block.
struct Channel {
  Source source;
  ChanEntryS entry{};
  ChanParamS parameters{};
  int dac_request = -1;  ///< An output's record in `DacReq`.

  ChannelKey Key() const { return {source, entry.ChanId}; }
};

/// The list that clients see: the server's own channels, then those that clients publish. A channel keeps its rings
/// wherever it moves in the list, and an input also while its module is away.
///
/// `Build`, `HasPublished` and `Clear` may wait for a client, unless the caller holds the ListLock.
class ChannelTable {
 public:
  /// Discards whatever the ring mapping held.
  ChannelTable(const SharedState& state, const platform::NamedMapping& mapping);

  /// Writes the list anew, without the channels for whose rings the runtime folder has no room: the user is told of
  /// those.
  void Build(const std::vector<Channel>& own);

  /// Takes the memory for those of the channels that have no rings yet, ahead of the `Build` that lists them. With
  /// `touch` it is made resident too.
  void Reserve(std::span<const Channel> channels, bool touch);

  /// Whether any client publishes a channel.
  bool HasPublished() const;

  /// The rings of every list entry, by index.
  const std::vector<ChannelRings*>& Listed() const { return listed_; }
  /// How many of them, from the first, are the server's own.
  int OwnCount() const { return static_cast<int>(own_count_); }

  /// Ends a cycle: takes what publishers have added and shows readers all new samples.
  void Commit();

  /// Forgets every channel's samples and time, because time zero moves.
  void Clear();

  /// Tells the user, once, that channels had to be left out.
  void ReportOverflow();

 private:
  struct Block {
    ChannelRings rings;
    std::optional<ChannelKey> owner;
    std::int32_t number = 0;  ///< See `ClientLedger::channel_numbers`.
    std::int32_t source = 0;  ///< See `ClientLedger::source_numbers`.
    double valueless_s = 0;   ///< See `ClientLedger::valueless_s`.
    bool listed = false;
  };

  std::vector<Block*> KeepBlocks(const std::vector<Channel>& own, std::span<const VirtChanS> published);
  void NoteDeparture(std::int32_t number);
  Block* Claim(Block& block, ChannelKey owner);
  Block* SpareBlock();
  void ReportRefused(const QStringList& names);
  void Write(const std::vector<Channel>& channels, const std::vector<Block*>& blocks);
  void WriteCounts(const std::vector<Channel>& channels);

  const SharedState& state_;
  std::vector<Block> blocks_;
  std::vector<Block*> listed_blocks_;
  std::vector<ChannelRings*> listed_;
  std::size_t own_count_ = 0;
  qsizetype refused_count_ = 0;
  bool overflow_reported_ = false;
};

}  // namespace qelora::acqserver
