#include "gateways/mbbridge/gateway_interfaces.h"

#include <algorithm>
#include <atomic>

namespace qelora::mbbridge {
namespace {

constexpr std::size_t kMostTcpFrameBytes = 1100;
/// Far more than a reply and a late one before it.
constexpr qsizetype kMostUnmatchedBytes = 12'288;
constexpr std::chrono::seconds kGatewayReplyTime{2};

}  // namespace

/// The requests and replies of one connection.
class GatewayInterfaces::Conversation : public InterfaceLink {
 public:
  Conversation(GatewayLink& link, GatewayKey key, const platform::Clock& clock)
      : link_(link), key_(key), clock_(clock) {}

  bool IsFree() const override { return !transfer_; }

  void Send(const SensorTransfer& request) override {
    transfer_ = request;
    transfer_->transaction = ++transactions_;
    received_.clear();
    deadline_ = clock_.Now() + kGatewayReplyTime;
    std::array<char, kMostTcpFrameBytes> frame;
    const int size = formats::BuildModbusRequest(*transfer_, frame, formats::ModbusForm::kTcp);
    if (size > 0) link_.GatewaySend(key_, QByteArray(frame.data(), size));
  }

  std::optional<SensorTransfer> TakeReply() override {
    if (IsAwaiting() && clock_.Now() >= deadline_) transfer_->status = formats::ModbusStatus::kNoReply;
    return IsAwaiting() ? std::nullopt : std::exchange(transfer_, std::nullopt);
  }

  void Receive(const QByteArray& bytes) {
    if (!IsAwaiting()) return;
    formats::ParseTcpReply(received_.append(bytes), *transfer_);
    received_ = received_.right(kMostUnmatchedBytes);
  }

 private:
  bool IsAwaiting() const { return transfer_ && transfer_->status == formats::ModbusStatus::kPending; }

  GatewayLink& link_;
  const GatewayKey key_;
  const platform::Clock& clock_;
  std::uint16_t transactions_ = 0;
  std::optional<SensorTransfer> transfer_;
  Time deadline_;
  QByteArray received_;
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
