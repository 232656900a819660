#include "gateways/mbbridge/gateway_interfaces.h"

#include <algorithm>
#include <atomic>

namespace qelora::mbbridge {
namespace {

constexpr std::size_t kMostTcpFrameBytes = 1100;
/// Far more than a reply and a late one before it.
constexpr qsizetype kMostUnmatchedBytes = 12'288;
constexpr std::chrono::seconds kGatewayReplyTime{2};
/// Most gateways say nothing about an empty address, and two a second are probed.
constexpr std::chrono::milliseconds kUsualReplyTime{400};
constexpr std::size_t kMostOpenProbes = kGatewayReplyTime / kUsualReplyTime;

}  // namespace

/// The requests and replies of one connection. The next request does not wait for the whole time that a probe's reply
/// may take, unless the gateway turns out to be slow.
class GatewayInterfaces::Conversation : public InterfaceLink {
 public:
  Conversation(GatewayLink& link, GatewayKey key, const platform::Clock& clock)
      : link_(link), key_(key), clock_(clock) {}

  bool IsFree() const override { return !transfer_; }

  void Send(const SensorTransfer& request) override {
    transfer_ = request;
    transfer_->transaction = ++transactions_;
    received_.clear();
    sent_ = clock_.Now();
    std::array<char, kMostTcpFrameBytes> frame;
    const int size = formats::BuildModbusRequest(*transfer_, frame, formats::ModbusForm::kTcp);
    if (size > 0) link_.GatewaySend(key_, QByteArray(frame.data(), size));
  }

  std::optional<SensorTransfer> TakeReply() override {
    if (late_reply_) return std::exchange(late_reply_, std::nullopt);
    if (!IsAwaiting()) return std::exchange(transfer_, std::nullopt);
    const bool is_probe = IsHeaderRead(*transfer_) && transfer_->start_register == 0;
    if (clock_.Now() - sent_ < (is_probe && !is_slow_ ? kUsualReplyTime : kGatewayReplyTime)) return std::nullopt;
    if (is_probe && !is_slow_) open_probes_.push_back(*transfer_);
    if (open_probes_.size() > kMostOpenProbes) open_probes_.pop_front();
    transfer_->status = formats::ModbusStatus::kNoReply;
    return std::exchange(transfer_, std::nullopt);
  }

  void Receive(const QByteArray& bytes) {
    received_ = received_.append(bytes).right(kMostUnmatchedBytes);
    for (SensorTransfer reply : open_probes_) {
      if (!formats::ParseTcpReply(received_, reply) || reply.status != formats::ModbusStatus::kGood) continue;
      late_reply_ = reply;
      is_slow_ = true;
      open_probes_.clear();
      break;
    }
    if (IsAwaiting() && formats::ParseTcpReply(received_, *transfer_))
      is_slow_ |= clock_.Now() - sent_ > kUsualReplyTime;
  }

 private:
  bool IsAwaiting() const { return transfer_ && transfer_->status == formats::ModbusStatus::kPending; }

  GatewayLink& link_;
  const GatewayKey key_;
  const platform::Clock& clock_;
  std::uint16_t transactions_ = 0;
  std::optional<SensorTransfer> transfer_;
  Time sent_;
  QByteArray received_;
  std::deque<SensorTransfer> open_probes_;  ///< Their replies may still come.
  std::optional<SensorTransfer> late_reply_;
  bool is_slow_ = false;
};

GatewayInterfaces::GatewayInterfaces(GatewayLink::AddressSource addresses, InterfaceTable& interfaces,
                                     formats::SensorMap& map, SensorTable& sensors, ReplyProcessor& replies,
                                     const platform::Clock& clock, std::function<void()> on_news)
    : interfaces_(interfaces),
      map_(map),
      sensors_(sensors),
      replies_(replies),
      clock_(clock),
      on_news_(std::move(on_news)),
      link_(std::move(addresses), {.state =
                                       [this](const GatewayKey& key, GatewayStatus status) {
                                         Post({key, status});
                                       },
                                   .data =
                                       [this](const GatewayKey& key, GatewayLine line, QByteArray bytes) {
                                         Post({key, Received{line, std::move(bytes)}});
                                       }}) {}

GatewayInterfaces::~GatewayInterfaces() {
  for (const auto& [key, gateway] : gateways_) interfaces_[gateway.interface].Disconnect();
}

void GatewayInterfaces::Post(News news) {
  const std::lock_guard lock(news_mutex_);
  news_.push_back(std::move(news));
  if (news_.size() == 1) on_news_();
}

void GatewayInterfaces::TakeNews() {
  std::unique_lock lock(news_mutex_);
  const std::vector<News> taken = std::exchange(news_, {});
  lock.unlock();
  for (const auto& [key, news] : taken) {
    if (const auto* status = std::get_if<GatewayStatus>(&news)) OnGatewayState(key, *status);
    if (const auto* received = std::get_if<Received>(&news)) OnGatewayData(key, *received);
  }
}

void GatewayInterfaces::ApplyGatewayEnable() {
  for (auto& [key, gateway] : gateways_) {
    const bool enabled = std::atomic_ref(map_.boards[gateway.interface].enabled) != 0;
    if (std::exchange(gateway.is_enabled, enabled) != enabled) link_.AllowGatewayConnection(key, enabled);
  }
  RemoveGoneGateways();
}

void GatewayInterfaces::OnGatewayState(const GatewayKey& key, GatewayStatus status) {
  Gateway* const gateway = Admit(key);
  if (!gateway) return;
  const bool was_connected = std::exchange(gateway->status, status).IsConnected();
  InterfaceEntry& entry = interfaces_[gateway->interface];
  if (status.IsConnected() && !was_connected) {
    auto conversation = std::make_unique<Conversation>(link_, key, clock_);
    gateway->conversation = conversation.get();
    entry.link = std::move(conversation);
  } else if (!status.IsConnected() && was_connected) {
    gateway->conversation = nullptr;
    gateway->stream.clear();
    entry.Disconnect();
    sensors_.DropInterface(gateway->interface);
  }
  RemoveGoneGateways();
}

void GatewayInterfaces::OnGatewayData(const GatewayKey& key, const Received& received) {
  const auto place = gateways_.find(key);
  if (place == gateways_.end() || !place->second.conversation) return;
  Gateway& gateway = place->second;
  if (received.line == GatewayLine::kRequests) {
    gateway.conversation->Receive(received.bytes);
  } else {
    gateway.stream = replies_.ProcessStream(gateway.interface, gateway.stream.append(received.bytes)).toByteArray();
  }
}

/// Null when the gateway is new and no entry is free.
GatewayInterfaces::Gateway* GatewayInterfaces::Admit(const GatewayKey& key) {
  if (const auto known = gateways_.find(key); known != gateways_.end()) return &known->second;
  const auto entry = std::find_if_not(interfaces_.rbegin(), interfaces_.rend(), std::mem_fn(&InterfaceEntry::IsInUse));
  if (entry == interfaces_.rend()) return nullptr;
  const int interface = static_cast<int>(interfaces_.rend() - entry) - 1;
  entry->kind = InterfaceKind::kGateway;
  entry->description = formats::kGatewayDescription;
  entry->serial = key.identifier_low;
  map_.boards[interface].enabled = 0;  // What the row's last owner was allowed, this one is not.
  ShowInRow(*entry, key.identifier_high, map_.boards[interface]);
  return &(gateways_[key] = {interface});
}

/// An enabled gateway keeps its entry and row until it comes back.
void GatewayInterfaces::RemoveGoneGateways() {
  std::erase_if(gateways_, [this](const auto& item) {
    const Gateway& gateway = item.second;
    if (!gateway.status.IsGone() || gateway.is_enabled) return false;
    interfaces_[gateway.interface] = {};
    ShowInRow(interfaces_[gateway.interface], 0, map_.boards[gateway.interface]);
    return true;
  });
}

}  // namespace qelora::mbbridge
