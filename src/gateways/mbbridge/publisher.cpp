#include "gateways/mbbridge/publisher.h"

#include <algorithm>
#include <bit>

#include "platform/text.h"
#include "server/shared/server_info.h"

namespace qelora::mbbridge {
namespace {

using dataport::ChannelKind;

constexpr float kLowestPulseRateHz = 100'000;
/// A batch's time lies this part of a sample beyond its end, so that no rounding puts it a sample early.
constexpr double kTimeMarginSamples = 0.1;
/// The server's time goes on while the computer sleeps, and the steady clock does not.
constexpr double kLongestSleepS = 0.5;

std::vector<ListedChannel> MergeWithLive(std::span<const ChannelRecord> saved, const std::vector<LiveChannel>& live) {
  std::vector<ChannelRecord> present;
  for (const LiveChannel& channel : live) present.push_back(channel.record);
  return MergeChannelList(saved, present);
}

ChannelKind KindOf(const ChannelRecord& record) {
  if (!record.is_present) return ChannelKind::kOtherPublished;
  return record.rate_hz >= kLowestPulseRateHz ? ChannelKind::kPulse : ChannelKind::kModbus;
}

}  // namespace

Publisher::Publisher(dataport::CDataportCtrl* port, ChannelExchange& exchange, std::vector<ChannelRecord> saved)
    : port_(port), exchange_(exchange), saved_(std::move(saved)) {}

std::vector<ListedChannel> Publisher::List() const {
  return MergeWithLive(saved_, *exchange_.Live());
}

void Publisher::PushSensorData() {
  FollowSensors();
  if (!port_ || port_->IsFileGPS() != 0) {
    Withdraw();
    DropSamples();
    return;
  }
  if (!is_published_ || server_window_ != port_->PointAllInfo().ServerWnd) {
    server_window_ = port_->PointAllInfo().ServerWnd;
    is_published_ = PublishSensorChannels();
    if (!is_published_) return;
  }
  if (channels_.empty()) return;

  port_->FollowTimeZeros();
  const ServerTime server = TimeNow();
  // Until a timed start has come, the server's time stands just before zero.
  if (server.now_s < 0) return DropSamples();
  const double steady_zero_s = server.Of({});
  const bool has_moved = std::abs(steady_zero_s - steady_zero_s_) > kLongestSleepS;
  const bool is_renamed = std::exchange(time_zero_s_, server.zero_s) != server.zero_s;
  steady_zero_s_ = steady_zero_s;
  for (Channel& channel : channels_) {
    if (has_moved || (is_renamed && channel.timeline && channel.timeline->IsToldTime())) channel.timeline.reset();
    if (!PushChannel(channel, server)) is_published_ = false;
  }
}

ServerTime Publisher::TimeNow() const {
  constexpr std::chrono::microseconds kAtOnce{100};
  constexpr int kMostTries = 10;
  const platform::Clock& clock = platform::SystemClock();
  ServerTime server{port_->GetStartTime(), port_->WorkingTime(), clock.Now()};
  for (int tries = 1; tries < kMostTries; ++tries) {
    const Time before = clock.Now();
    server.now_s = port_->WorkingTime();
    server.steady_now = clock.Now();
    if (server.steady_now - before < kAtOnce) break;
  }
  return server;
}

void Publisher::Withdraw() {
  is_published_ = false;
  exchange_.SetPublished({});
  if (port_) port_->DisconnectVrtCh();
}

void Publisher::FollowSensors() {
  if (live_ == exchange_.Live()) return;
  live_ = exchange_.Live();
  std::vector<std::optional<int>> former_places;
  std::vector<Channel> channels;
  for (const ListedChannel& listed : MergeWithLive(saved_, *live_)) {
    Channel& channel = channels.emplace_back(Channel{listed.record, listed.id});
    if (listed.source) channel.source = (*live_)[*listed.source];
    const std::optional<int> place = former_places.emplace_back(FindFormerPlace(listed));
    if (!place) continue;
    Channel& former = channels_[*place];
    former.record.position = channel.record.position;
    if (former.record == channel.record && former.id == channel.id) {
      channel.view = former.view;
      channel.is_pulse = former.is_pulse;
    }
    // A sensor that was lost and found again between two cycles changes nothing but its ring.
    if (former.source && channel.source && former.source->ring == channel.source->ring) {
      channel.timeline = std::move(former.timeline);
    }
  }
  is_published_ = is_published_ && Rearrange(former_places);
  channels_ = std::move(channels);
  if (!is_published_) return;
  for (Channel& channel : channels_) {
    if (!channel.view) Describe(channel);
  }
  ShowPublished();
}

std::optional<int> Publisher::FindFormerPlace(const ListedChannel& listed) const {
  // A sensor's channel stays the same when it gets another name.
  const auto ring = listed.source ? (*live_)[*listed.source].ring : nullptr;
  auto former = std::ranges::find_if(
      channels_, [&](const Channel& channel) { return ring && channel.source && channel.source->ring == ring; });
  if (former == channels_.end()) former = std::ranges::find(channels_, listed.id, &Channel::id);
  return former == channels_.end() ? std::nullopt : std::optional(static_cast<int>(former - channels_.begin()));
}

bool Publisher::Rearrange(std::span<const std::optional<int>> former_places) {
  const auto is_kept = [&](int place) { return std::ranges::count(former_places, std::optional(place)) != 0; };
  // With channels that the server has not taken the places do not count.
  if (former_places.empty() || channels_.empty() ||
      !std::ranges::all_of(channels_, &std::optional<ServerView>::has_value, &Channel::view))
    return false;
  std::vector<int> kept;
  for (const std::optional<int>& place : former_places) {
    if (place) kept.push_back(*place);
  }
  if (!std::ranges::is_sorted(kept, std::less_equal())) return false;

  for (int end = static_cast<int>(channels_.size()); end > 0; --end) {
    const int last = end;
    while (end > 0 && !is_kept(end - 1)) --end;
    if (end < last && port_->DeleteVirtualChannel(end, last - end) != dataport::Code::kOk) return false;
  }
  const auto places = std::ssize(former_places);
  for (int first = 0; first < places; ++first) {
    int end = first;
    while (end < places && !former_places[end]) ++end;
    if (end > first && port_->AddVirtualChannel(first, end - first) != dataport::Code::kOk) return false;
    first = end;
  }
  return true;
}

bool Publisher::PublishSensorChannels() {
  Withdraw();
  if (channels_.empty()) return true;
  // Unlike a connection with all the channels at once, this takes as many as the server has room for.
  if (port_->ConnectVrtCh(0) != dataport::Code::kOk ||
      port_->AddVirtualChannel(0, static_cast<int>(channels_.size())) != dataport::Code::kOk) {
    return false;
  }
  for (Channel& channel : channels_) Describe(channel);
  ShowPublished();
  return true;
}

void Publisher::Describe(Channel& channel) const {
  const ChannelRecord& record = channel.record;
  port_->VrtChnInfo(record.position, platform::ReadField(record.name) + QString(" (%1)").arg(record.node),
                    platform::ReadField(record.unit), record.rate_hz, record.max_level, record.min_level,
                    record.reference);
  port_->SetStatus(record.position, KindOf(record));
  port_->SetGroupName(record.position, platform::ReadField(record.group));
  port_->SetID(record.position, channel.id);
  channel.is_pulse = KindOf(record) == ChannelKind::kPulse;
  channel.view = View(channel);
}

void Publisher::ShowPublished() const {
  std::vector<std::optional<PublishedSensor>> published(channels_.size());
  for (const Channel& channel : channels_) {
    if (channel.source) published[channel.record.position] = {channel.source->sensor, channel.id};
  }
  exchange_.SetPublished(std::move(published));
}

void Publisher::DropSamples() {
  for (Channel& channel : channels_) {
    channel.timeline.reset();
    if (channel.source) channel.source->ring->Take(batch_);
  }
}

/// Empty while the server has no such channel.
std::optional<Publisher::ServerView> Publisher::View(const Channel& channel) const {
  return port_->ReadList([&]() -> std::optional<ServerView> {
    const int index = port_->IdChanVirt(channel.record.position);
    if (index < 0) return std::nullopt;
    const auto bits = [](float value) { return std::bit_cast<std::uint32_t>(value); };
    return ServerView{port_->Commentary(index),
                      port_->Conversion(index),
                      {bits(port_->Frequency(index)), bits(port_->MaxLevel(index)), bits(port_->Reference(index))}};
  });
}

bool Publisher::PushChannel(Channel& channel, ServerTime server) {
  const std::optional<ServerView> view = View(channel);
  if (!view) return !channel.view;
  if (view != channel.view) Describe(channel);  // Somebody else has changed it.
  if (!channel.source) return true;
  channel.source->ring->Take(batch_);
  if (!channel.view) return true;
  const ChannelRecord& record = channel.record;
  if (batch_.mark && !std::exchange(channel.is_pulse, true)) port_->SetStatus(record.position, ChannelKind::kPulse);

  if (!channel.timeline) channel.timeline.emplace(record.rate_hz, channel.source->follows_server_clock);
  for (const auto& [end_s, samples] : channel.timeline->Place(batch_, server)) {
    const double time_s = end_s + kTimeMarginSamples / record.rate_hz;
    // A failure costs these samples alone: if the channel is gone, the next cycle notices.
    channel.is_pulse ? port_->PutPulse(record.position, time_s, samples)
                     : port_->PutData(record.position, time_s, samples);
  }
  return true;
}

}  // namespace qelora::mbbridge
