#include "net/netfetch/feed.h"

#include <algorithm>

#include "net/netfetch/addresses.h"
#include "server/dataport/codes.h"
#include "server/dataport/dataport.h"
#include "server/shared/ring_layout.h"

namespace qelora::netfetch {
namespace {

using dataport::ChannelKind;
using dataport::SampleAtTime;
using dataport::WriteCode;

/// A block of the greatest size tells of a gap before it, but not so soon after time zero.
constexpr std::int64_t kEarliestGapSample = 60'000;

/// A sender whose time goes back by less waits until it has passed.
constexpr double kLeastStepBackS = 2;

/// A broken line takes away no channel that is soon back.
constexpr std::chrono::minutes kLongestReturn{1};

/// A backlog is full at a second of samples, within these.
constexpr double kLeastFullBacklog = 25'000;
constexpr double kMostFullBacklog = server::kRingSizes[0] / 2 - net::kMostSamples;

/// 0 for another channel. Two computers behind the sender may give theirs the same identity. Else the group decides
/// between twins only, as a channel's own group changes with its module's number.
int Likeness(const FedChannel::Facts& known, const FedChannel::Facts& described, bool may_be_renamed) {
  const net::ChannelDescription& a = known.description;
  const net::ChannelDescription& b = described.description;
  const bool is_same_id = !known.status || (described.status && known.status->id == described.status->id);
  const bool is_same = is_same_id && (may_be_renamed || a.name == b.name) && a.unit == b.unit &&
                       a.rate_hz == b.rate_hz && AddressesOn(a.group) == AddressesOn(b.group);
  return is_same ? 1 + (a.group == b.group) : 0;
}

/// Whether its program has only given the channel another number, as `Filtration` does when it deletes or sorts others.
bool HasMoved(FedChannel::Facts known, const FedChannel::Facts& described) {
  constexpr int kNumberBits = 8;
  if (!known.status || !described.status || !server::IsPublished(ChannelKind{described.status->status})) return false;
  if (known.status->id >> kNumberBits != described.status->id >> kNumberBits) return false;
  known.status->id = described.status->id;
  return Likeness(known, described, false) > 0;
}

}  // namespace

FedChannel::Facts FedChannel::GetFacts() const {
  const std::lock_guard lock(mutex_);
  return facts_;
}

std::optional<double> FedChannel::Take(std::vector<float>& block, std::int64_t most) {
  const std::lock_guard lock(mutex_);
  if (backlog_.IsEmpty()) return std::nullopt;
  drained_.notify_one();
  return dataport::TimeOfSample(backlog_.Take(block, most), facts_.description.rate_hz);
}

bool FedChannel::HasBacklog() const {
  const std::lock_guard lock(mutex_);
  return !backlog_.IsEmpty();
}

/// A channel whose writes fail is not waited for: the answer to its next block brings the remedy.
bool FedChannel::HasRoom() const {
  const double full = std::clamp<double>(facts_.description.rate_hz, kLeastFullBacklog, kMostFullBacklog);
  return static_cast<double>(backlog_.Size()) < full || write_code_ != dataport::Code::kOk;
}

void Feed::Describe(const std::vector<net::ChannelDescription>& descriptions,
                    std::span<const net::ChannelStatus> statuses) {
  const std::lock_guard lock(mutex_);
  FedChannels unmatched = std::exchange(channels_, {});
  std::vector<std::size_t> newcomers;
  for (std::size_t index = 0; index < descriptions.size(); ++index) {
    FedChannel::Facts facts{.description = descriptions[index]};
    if (index < statuses.size()) facts.status = statuses[index];
    const int id = facts.status ? facts.status->id : 0;
    const auto has_id = [&](const auto& channel) { return channel->facts_.status && channel->facts_.status->id == id; };
    // Its own identity tells an input whatever its name. But a program's channel keeps the identity when it turns to
    // another signal, and takes the name of that.
    const bool may_be_renamed = facts.status && !server::IsPublished(ChannelKind{facts.status->status}) &&
                                std::ranges::count(statuses, id, &net::ChannelStatus::id) == 1 &&
                                std::ranges::count_if(unmatched, has_id) == 1;
    const auto likeness = [&](const auto& channel) { return Likeness(channel->facts_, facts, may_be_renamed); };
    const auto known = std::ranges::max_element(unmatched, {}, likeness);
    if (known != unmatched.end() && likeness(*known) > 0) {
      channels_.push_back(*known);
      unmatched.erase(known);
    } else {
      newcomers.push_back(index);
      channels_.push_back(std::make_shared<FedChannel>());
    }
    const std::lock_guard channel_lock(channels_.back()->mutex_);
    channels_.back()->facts_ = facts;
  }
  // Not before all others are known, or a copy under the same name would take the place of the original.
  for (const std::size_t index : newcomers) {
    const FedChannel::Facts facts = channels_[index]->facts_;
    const auto has_moved = [&](const auto& channel) { return HasMoved(channel->facts_, facts); };
    const auto known = std::ranges::find_if(unmatched, has_moved);
    if (known == unmatched.end()) continue;
    channels_[index] = *known;
    unmatched.erase(known);
    const std::lock_guard channel_lock(channels_[index]->mutex_);
    channels_[index]->facts_ = facts;
  }
  is_cut_off_ = false;
}

void Feed::CutOff(bool may_return) {
  const std::lock_guard lock(mutex_);
  is_cut_off_ = true;
  return_.setRemainingTime(may_return ? kLongestReturn : std::chrono::minutes(0));
  for (const auto& channel : channels_) {
    const std::lock_guard channel_lock(channel->mutex_);
    channel->facts_.is_cut_off = true;
  }
}

bool Feed::AwaitRoom(int channel, std::chrono::milliseconds patience, const std::stop_token& stop) const {
  std::unique_lock lock(mutex_);
  if (channel < 0 || channel >= std::ssize(channels_)) return true;
  const std::shared_ptr<FedChannel> fed = channels_[channel];
  lock.unlock();
  std::unique_lock channel_lock(fed->mutex_);
  return fed->drained_.wait_for(channel_lock, stop, patience, [&] { return fed->HasRoom(); });
}

std::optional<int> Feed::Put(const net::SampleBlock& block, double shift_s) {
  const std::lock_guard lock(mutex_);
  if (is_cut_off_ || block.channel < 0 || block.channel >= std::ssize(channels_)) return std::nullopt;
  if (suspension_) return suspension_;
  if (block.samples.empty()) return WriteCode::kEmptyBlock;
  if (block.end_time_s + shift_s <= 0) return WriteCode::kTimeNotPositive;

  FedChannel& channel = *channels_[block.channel];
  const std::lock_guard channel_lock(channel.mutex_);
  const float rate_hz = channel.facts_.description.rate_hz;
  if (rate_hz == 0) return WriteCode::kBadRate;
  // Rounded apart, so that blocks join whatever fraction of a sample the shift is.
  const std::int64_t end = SampleAtTime(block.end_time_s, rate_hz) + SampleAtTime(shift_s, rate_hz);
  const bool follows_gap = block.samples.size() == net::kMostSamples && channel.reached_sample_ > kEarliestGapSample;
  const std::int64_t back = channel.reached_sample_ - end;
  // What has come before would take the channel's time back, unless the sender's own has gone there.
  const bool may_repeat = back < SampleAtTime(kLeastStepBackS, rate_hz);
  const std::int64_t repeated = may_repeat ? std::ssize(block.samples) + back : 0;
  const std::span<const float> news =
      block.samples.subspan(std::clamp<std::int64_t>(repeated, 0, block.samples.size()));
  if (news.empty()) return channel.write_code_;
  if (!channel.backlog_.Add(end, news) || follows_gap) has_loss_ = true;
  channel.reached_sample_ = end;
  return channel.write_code_;
}

FedChannels Feed::Channels() const {
  const std::lock_guard lock(mutex_);
  return is_cut_off_ && return_.hasExpired() ? FedChannels() : channels_;
}

void Feed::Suspend(int code) {
  {
    const std::lock_guard lock(mutex_);
    suspension_ = code;
  }
  Clear();
}

void Feed::Clear() {
  const std::lock_guard lock(mutex_);
  for (const auto& channel : channels_) {
    const std::lock_guard channel_lock(channel->mutex_);
    channel->backlog_.Clear();
    channel->reached_sample_ = 0;
    channel->write_code_ = 0;
    channel->drained_.notify_one();
  }
}

void Feed::Resume() {
  const std::lock_guard lock(mutex_);
  suspension_.reset();
}

}  // namespace qelora::netfetch
