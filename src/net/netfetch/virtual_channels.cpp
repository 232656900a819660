#include "net/netfetch/virtual_channels.h"

#include <algorithm>
#include <limits>
#include <numeric>

namespace qelora::netfetch {
namespace {

using dataport::ChannelKind;
using dataport::Code;

constexpr std::chrono::milliseconds kLongestHandOver{500};

/// A backlog takes so long to fill a ring, or readers would find it written over. Live samples take a second at least.
constexpr double kShortestLapS = 0.4;
constexpr double kLongestPauseS = 0.1;

ChannelKind KindOf(const FedChannel::Facts& facts) {
  if (facts.is_cut_off) return ChannelKind::kCutOff;
  if (!facts.status) return ChannelKind::kVirtual;
  return server::FetchedKind(facts.status->status);
}

}  // namespace

bool VirtualChannels::Has(const FedChannel& channel) const {
  return std::ranges::any_of(entries_, [&](const Entry& entry) { return entry.channel.get() == &channel; });
}

int VirtualChannels::CountListed() const {
  int listed = 0;
  for (int number = 0; number < std::ssize(entries_); ++number) listed += port_.IdChanVirt(number) >= 0;
  return listed;
}

void VirtualChannels::Arrange(const FedChannels& wanted) {
  if (wanted.empty() || std::exchange(has_holes_, false)) {
    port_.DisconnectVrtCh();
    entries_.clear();
    if (wanted.empty()) return;
  }
  port_.ConnectVrtCh(0);
  RemoveAllBut(wanted);
  SortAs(wanted);
  const bool is_complete = InsertMissing(wanted);
  for (const auto& channel : wanted) {
    channel->SetWriteCode(is_complete || Has(*channel) ? int{Code::kOk} : dataport::WriteCode::kNoSuchChannel);
  }
}

void VirtualChannels::RemoveAllBut(const FedChannels& wanted) {
  const auto is_wanted = [&](const Entry& entry) { return std::ranges::count(wanted, entry.channel) != 0; };
  for (auto first = entries_.begin(); (first = std::find_if_not(first, entries_.end(), is_wanted)) != entries_.end();) {
    const auto end = std::find_if(first, entries_.end(), is_wanted);
    const int code =
        port_.DeleteVirtualChannel(static_cast<int>(first - entries_.begin()), static_cast<int>(end - first));
    if (code != Code::kOk) {
      has_holes_ = true;
      return;
    }
    first = entries_.erase(first, end);
  }
}

/// All of them must be wanted.
void VirtualChannels::SortAs(const FedChannels& wanted) {
  if (has_holes_) return;
  std::vector<int> order(entries_.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int number) { return std::ranges::find(wanted, entries_[number].channel); });
  if (std::ranges::is_sorted(order)) return;
  if (port_.ReorderVirtualChannels(order) != Code::kOk) {
    has_holes_ = true;
    return;
  }
  const std::vector<Entry> before = entries_;
  std::ranges::transform(order, entries_.begin(), [&](int number) { return before[number]; });
}

bool VirtualChannels::InsertMissing(const FedChannels& wanted) {
  if (has_holes_) return false;
  const auto is_there = [&](const auto& channel) { return Has(*channel); };
  for (auto first = wanted.begin(); (first = std::find_if_not(first, wanted.end(), is_there)) != wanted.end();) {
    const auto end = std::find_if(first, wanted.end(), is_there);
    const int number = static_cast<int>(first - wanted.begin());
    if (port_.AddVirtualChannel(number, static_cast<int>(end - first)) != Code::kOk) return false;
    for (auto place = entries_.begin() + number; first != end; ++first) place = entries_.insert(place, {*first}) + 1;
  }
  return true;
}

void VirtualChannels::Describe() {
  bool has_news = false;
  for (int number = 0; number < std::ssize(entries_); ++number) {
    has_news |= Show(number, entries_[number].channel->GetFacts());
  }
  if (has_news) port_.TalkAbout(static_cast<int>(server::Notice::kModify), server::kChannelDescribed);
}

/// True when readers must look their channels up again.
bool VirtualChannels::Show(int number, const FedChannel::Facts& facts) {
  const std::optional<FedChannel::Facts> shown = std::exchange(entries_[number].shown, facts);
  const net::ChannelDescription& channel = facts.description;
  const bool is_redescribed = !shown || shown->description != channel;
  if (is_redescribed) {
    const int code = port_.VrtChnInfo(number, channel.name, channel.unit, channel.rate_hz, channel.max_level,
                                      channel.min_level, channel.reference);
    if (code != Code::kOk) {  // As when the server is slow to list it. The code brings another rebuild.
      has_holes_ |= code == dataport::VirtualCode::kNoSuchChannel;
      entries_[number].shown.reset();
      entries_[number].channel->SetWriteCode(dataport::WriteCode::kNotListed);
      return false;
    }
    port_.SetGroupName(number, channel.group);
  }
  port_.SetStatus(number, KindOf(facts));
  // No publisher may give its channel a negative identity.
  if (facts.status) port_.SetID(number, facts.status->id & std::numeric_limits<int>::max());
  return is_redescribed || shown->status != facts.status;
}

void VirtualChannels::Write() {
  for (int number = 0; number < std::ssize(entries_); ++number) {
    Entry& entry = entries_[number];
    if (!entry.shown || !entry.channel->HasBacklog() || !IsTaken(number)) continue;
    const auto now = std::chrono::steady_clock::now();
    const double pause_s = std::min(std::chrono::duration<double>(now - entry.written_at).count(), kLongestPauseS);
    const auto most = static_cast<std::int64_t>(pause_s / kShortestLapS * server::kRingSizes[0]);
    const std::optional<double> end_s = entry.channel->Take(block_, most);
    if (!end_s) continue;
    entry.written_at = now;
    const int code = port_.PutData(number, *end_s, block_);
    has_holes_ |= code == dataport::WriteCode::kNoSuchChannel;
    entry.channel->SetWriteCode(code);
    entry.written_s = *end_s;
    entry.hand_over = code == Code::kOk ? QDeadlineTimer(kLongestHandOver) : QDeadlineTimer();
  }
}

bool VirtualChannels::IsTaken(int number) const {
  const Entry& entry = entries_[number];
  return entry.hand_over.hasExpired() || port_.CurrentSample(port_.IdChanVirt(number)) ==
                                             dataport::SampleAtTime(entry.written_s, entry.shown->description.rate_hz);
}

}  // namespace qelora::netfetch
