#include "server/acqserver/rings/channel_table.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include "platform/text.h"
#include "server/acqserver/journal.h"
#include "server/acqserver/rings/list_lock.h"
#include "server/acqserver/rings/published_channels.h"

namespace qelora::acqserver {
namespace {

/// The system clears each page, which with many channels would take most of the server's start.
void TouchAll(std::span<const ChannelRings* const> rings) {
  constexpr std::size_t kThreads = 4;
  std::vector<std::jthread> threads;
  for (std::size_t first = 0; first < std::min(kThreads, rings.size()); ++first) {
    threads.emplace_back([=] {
      for (std::size_t index = first; index < rings.size(); index += kThreads) rings[index]->Touch();
    });
  }
}

}  // namespace

ChannelTable::ChannelTable(const SharedState& state, const platform::NamedMapping& mapping) : state_(state) {
  if (!mapping.IsFresh()) mapping.Discard(0, mapping.Bytes().size());
  blocks_.reserve(kMaxChannels);
  for (int block = 0; block < kMaxChannels; ++block) blocks_.push_back({ChannelRings(mapping, block), std::nullopt});
}

void ChannelTable::Build(const std::vector<Channel>& own) {
  const auto lock = ListLock::Await(state_);
  const std::span<VirtChanS> published = OrderVirtualChannels(state_);
  if (own.size() + published.size() >= kMaxChannels) ReportOverflow();

  for (std::size_t index = 0; index < listed_blocks_.size(); ++index) {
    listed_blocks_[index]->source = state_.ledger().source_numbers[index];
    listed_blocks_[index]->valueless_s = state_.ledger().valueless_s[index];
  }
  const std::vector<Block*> kept = KeepBlocks(own, published);
  std::vector<Channel> channels;
  std::vector<Block*> blocks;
  QStringList refused;
  const auto list = [&](const Channel& channel, Block* block) {
    // Files and demo signals are known by their place in the list, so none may follow one that is missing.
    const bool is_placed = channel.source == Source::kFile || channel.source == Source::kDemo;
    if (is_placed && !refused.isEmpty()) {
      if (block) block->listed = false;
      block = nullptr;
    } else if (!block && (block = SpareBlock())) {
      Claim(*block, channel.Key());
      block->number = state_.ledger().last_channel_number.Add(1) + 1;
      block->source = 0;
      block->valueless_s = 0;
    }
    if (!block) {
      refused << platform::ReadField(channel.parameters.Commentary);
      return false;
    }
    channels.push_back(channel);
    blocks.push_back(block);
    return true;
  };

  std::size_t wanted = 0;
  for (; wanted < std::min(own.size(), kept.size()); ++wanted) list(own[wanted], kept[wanted]);
  own_count_ = channels.size();
  for (VirtChanS& record : published) {
    const int index = static_cast<int>(channels.size());
    const bool is_listed = wanted < kept.size() && list(PublishedChannel(record, index - OwnCount()), kept[wanted++]);
    record.list_index = is_listed ? index : -1;
    if (is_listed) state_.info().FileChan[index].rate_hz = record.rate_hz;
  }
  ReportRefused(refused);
  Write(channels, blocks);
  WriteCounts(channels);
}

void ChannelTable::Reserve(std::span<const Channel> channels, bool touch) {
  auto wanted = std::ranges::count_if(channels, [&](const Channel& channel) {
    return std::ranges::find(blocks_, std::optional(channel.Key()), &Block::owner) == blocks_.end();
  });
  std::vector<const ChannelRings*> reserved;
  for (Block& block : blocks_) {
    if (!block.owner && wanted-- > 0 && block.rings.Reserve()) reserved.push_back(&block.rings);
  }
  if (touch) TouchAll(reserved);
}

bool ChannelTable::HasPublished() const {
  const auto lock = state_.LockTables();
  return std::ranges::any_of(state_.info().VirtChan, &VirtChanS::owner);
}

void ChannelTable::Commit() {
  for (ChannelRings* rings : std::span(listed_).subspan(own_count_)) rings->TakePublished();
  // Backwards, for the many readers that take the time of all their channels from the first.
  for (std::size_t index = own_count_; index-- > 0;) listed_[index]->Commit();
}

void ChannelTable::Clear() {
  const auto lock = ListLock::Await(state_);
  for (Block& block : blocks_) {
    if (block.owner) block.rings.Clear();
  }
}

void ChannelTable::ReportOverflow() {
  if (!std::exchange(overflow_reported_, true)) AlertUser("Слишком большое количество каналов");
}

/// Every rebuild tries them again, so the user is told only when more are missing than before.
void ChannelTable::ReportRefused(const QStringList& names) {
  if (std::exchange(refused_count_, names.size()) >= names.size()) return;
  AlertUser(platform::NoRuntimeRoomText() + ". Не созданы каналы: " + names.join(", "));
}

/// The blocks of the channels that have one already, by new list index; null for the others. Frees the rest.
std::vector<ChannelTable::Block*> ChannelTable::KeepBlocks(const std::vector<Channel>& own,
                                                           std::span<const VirtChanS> published) {
  for (Block& block : blocks_) block.listed = false;
  std::vector<Block*> kept(std::min<std::size_t>(own.size() + published.size(), kMaxChannels));
  for (std::size_t index = 0; index < kept.size(); ++index) {
    if (index < own.size()) {
      const ChannelKey key = own[index].Key();
      const auto found =
          std::ranges::find_if(blocks_, [&](Block& block) { return !block.listed && block.owner == key; });
      if (found != blocks_.end()) kept[index] = Claim(*found, key);
    } else {
      // A publisher may renumber its channels and choose their identities, so the old index is the safer guide.
      const VirtChanS& record = published[index - own.size()];
      const auto before = static_cast<std::size_t>(record.list_index);
      if (before >= own_count_ && before < listed_blocks_.size() && !listed_blocks_[before]->listed) {
        kept[index] = Claim(*listed_blocks_[before], {Source::kPublisher, record.id});
      }
    }
  }
  for (const Block* block : listed_blocks_) {
    if (!block->listed) NoteDeparture(block->number);
  }
  for (Block& block : blocks_) {
    if (block.listed || !block.owner || block.owner->source == Source::kInput) continue;
    block.rings.Release();
    block.owner.reset();
  }
  return kept;
}

void ChannelTable::NoteDeparture(std::int32_t number) {
  ClientLedger& ledger = state_.ledger();
  const std::uint32_t place = ledger.departure_count.Add(1) % ledger.departures.size();
  ledger.departures[place].number = number;
  ledger.departures[place].newest = ledger.last_channel_number.Load();
}

ChannelTable::Block* ChannelTable::Claim(Block& block, ChannelKey owner) {
  block.owner = owner;
  block.listed = true;
  return &block;
}

/// A free block, or else that of an input which is no longer listed. Null when the runtime folder has room for neither.
ChannelTable::Block* ChannelTable::SpareBlock() {
  const auto free = std::ranges::find_if(blocks_, [](const Block& block) { return !block.owner; });
  if (free != blocks_.end() && free->rings.Reserve()) return &*free;
  const auto unlisted = std::ranges::find_if(blocks_, [](const Block& block) { return block.owner && !block.listed; });
  if (unlisted == blocks_.end()) return nullptr;
  unlisted->rings.Clear();
  return &*unlisted;
}

void ChannelTable::Write(const std::vector<Channel>& channels, const std::vector<Block*>& blocks) {
  ServerInfoS& info = state_.info();
  std::vector<ChanEntryS> entries;
  for (std::size_t index = 0; index < channels.size(); ++index) {
    entries.push_back(channels[index].entry);
    if (std::ranges::count(listed_blocks_, blocks[index]) != 0) {
      entries.back().CurLevel = blocks[index]->rings.entry().CurLevel.Load();
    }
  }
  for (Block& block : blocks_) block.rings.Detach();

  listed_blocks_ = blocks;
  listed_.clear();
  std::size_t index = 0;
  for (; index < channels.size(); ++index) {
    // A reader that looks meanwhile must not find the number of the channel that stood here beside another identity.
    SharedWord<std::int32_t>& number = state_.ledger().channel_numbers[index];
    if (number != blocks[index]->number) number = 0;
    std::atomic_thread_fence(std::memory_order_release);
    ChanParamS parameters = channels[index].parameters;
    parameters.ChanId = entries[index].ChanId;
    info.ChanParam[entries[index].ParamIndex] = parameters;
    info.ChanEntry[index] = entries[index];
    number = blocks[index]->number;
    state_.ledger().source_numbers[index] = blocks[index]->source;
    state_.ledger().valueless_s[index] = blocks[index]->valueless_s;
    blocks[index]->rings.Attach(info.ChanEntry[index], info.PhysChan[index]);
    listed_.push_back(&blocks[index]->rings);
  }
  for (Block& block : blocks_) {
    if (block.listed) continue;
    state_.ledger().channel_numbers[index] = 0;
    block.rings.Attach(info.ChanEntry[index], info.PhysChan[index]);
    ++index;
  }
}

void ChannelTable::WriteCounts(const std::vector<Channel>& channels) {
  ServerInfoS& info = state_.info();
  std::array<std::int32_t, kMaxDacChannels> index_of_request{};
  for (int index = 0; index < std::ssize(channels); ++index) {
    if (channels[index].dac_request >= 0) index_of_request[channels[index].dac_request] = index;
  }
  for (int request = 0; request < kMaxDacChannels; ++request) {
    info.DacReq[request].list_index = index_of_request[request];
  }

  const auto count = [&](Source source) {
    return static_cast<int>(std::ranges::count(channels, source, &Channel::source));
  };
  info.DemoMode = count(Source::kDemo) > 0;
  info.adc_channel_count = count(Source::kInput) + count(Source::kDemo) + count(Source::kFile);
  info.playback_channel_count = count(Source::kFile);
  info.dac_channel_count = count(Source::kOutput);
  info.dac_echo_enabled = count(Source::kOutput) > 0;
  info.virtual_channel_count = count(Source::kPublisher);
  info.QuanChan = static_cast<int>(channels.size());
}

}  // namespace qelora::acqserver
