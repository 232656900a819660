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
    RestartTiming();
    return;
  }
  if (!is_published_ || server_window_ != port_->PointAllInfo().ServerWnd) {
    server_window_ = port_->PointAllInfo().ServerWnd;
    is_published_ = PublishSensorChannels();
    RestartTiming();
    return;
  }

  const ServerTime server = TimeNow();
  const double steady_zero_s = server.Of({});
  const bool has_moved = server.zero_s != time_zero_s_ || std::abs(steady_zero_s - steady_zero_s_) > kLongestSleepS;
  time_zero_s_ = server.zero_s;
  steady_zero_s_ = steady_zero_s;
  if (has_moved) {
    for (Channel& channel : channels_) channel.timeline.reset();
  }
  for (Channel& channel : channels_) {
    if (!CheckChannel(channel) || !PushChannel(channel, server)) is_published_ = false;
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
  const std::vector<ListedChannel> list = MergeWithLive(saved_, *live_);
  if (!std::ranges::equal(list, channels_, {}, &ListedChannel::record, &Channel::record)) {
    is_published_ = false;
    channels_.clear();
    for (const ListedChannel& listed : list) channels_.push_back({listed.record});
  }
  // A sensor that was lost and found again between two cycles changes nothing but its ring.
  for (Channel& channel : channels_) {
    const std::optional<std::size_t> index = list[channel.record.position].source;
    if (!index || channel.source == (*live_)[*index]) continue;
    channel.source = (*live_)[*index];
    channel.timeline.reset();
  }
  if (is_published_) ShowPublished();
}

bool Publisher::PublishSensorChannels() {
  Withdraw();
  if (channels_.empty()) return true;
  // Unlike a connection with all the channels at once, this takes as many as the server has room for.
  if (port_->ConnectVrtCh(0) != dataport::Code::kOk ||
      port_->AddVirtualChannel(0, static_cast<int>(channels_.size())) != dataport::Code::kOk) {
    return false;
  }
  for (Channel& channel : channels_) {
    const ChannelRecord& record = channel.record;
    port_->VrtChnInfo(record.position, platform::ReadField(record.name) + QString(" (%1)").arg(record.node),
                      platform::ReadField(record.unit), record.rate_hz, record.max_level, record.min_level,
                      record.reference);
    port_->SetStatus(record.position, KindOf(record));
    port_->SetGroupName(record.position, platform::ReadField(record.group));
    channel.is_pulse = KindOf(record) == ChannelKind::kPulse;
    channel.view.reset();
    CheckChannel(channel);
  }
  ShowPublished();
  return true;
}

void Publisher::ShowPublished() const {
  std::vector<std::optional<PublishedSensor>> published(channels_.size());
  for (const Channel& channel : channels_) {
    if (!channel.source) continue;
    PublishedSensor& sensor = published[channel.record.position].emplace(PublishedSensor{channel.source->sensor});
    port_->IdChanVirt(channel.record.position, &sensor.channel_id);
  }
  exchange_.SetPublished(std::move(published));
}

void Publisher::RestartTiming() {
  for (Channel& channel : channels_) {
    channel.timeline.reset();
    if (channel.source) channel.source->ring->Take(batch_);
  }
}

bool Publisher::CheckChannel(Channel& channel) const {
  const int index = port_->IdChanVirt(channel.record.position);
  if (index < 0) return !channel.view;
  const auto bits = [](float value) { return std::bit_cast<std::uint32_t>(value); };
  ServerView view{port_->Commentary(index),
                  port_->Conversion(index),
                  {bits(port_->Frequency(index)), bits(port_->MaxLevel(index)), bits(port_->Reference(index))}};
  if (port_->IdChanVirt(channel.record.position) != index) return true;  // The list has shifted meanwhile.
  if (channel.view) return view == *channel.view;
  channel.view = std::move(view);
  return true;
}

bool Publisher::PushChannel(Channel& channel, ServerTime server) {
  if (!channel.source) return true;
  channel.source->ring->Take(batch_);
  if (!channel.view) return true;
  const ChannelRecord& record = channel.record;
  if (batch_.mark && !std::exchange(channel.is_pulse, true)) port_->SetStatus(record.position, ChannelKind::kPulse);

  if (!channel.timeline) channel.timeline.emplace(record.rate_hz, channel.source->follows_server_clock);
  for (const auto& [end_s, samples] : channel.timeline->Place(batch_, server)) {
    const double time_s = end_s + kTimeMarginSamples / record.rate_hz;
    const int code = channel.is_pulse ? port_->PutPulse(record.position, time_s, samples)
                                      : port_->PutData(record.position, time_s, samples);
    if (code != dataport::Code::kOk) return false;
  }
  return true;
}

}  // namespace qelora::mbbridge
