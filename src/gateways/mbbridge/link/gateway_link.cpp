#include "gateways/mbbridge/link/gateway_link.h"

#include <arpa/inet.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <stdexcept>

namespace qelora::mbbridge {
namespace {

constexpr std::chrono::seconds kHousekeepingPeriod{2};
/// Anybody on the network can say that he is a gateway.
constexpr int kMostForbiddenPeers = 12;
constexpr int kMostForbiddenOfHost = 4;

event_base* NewEventLoop() {
  event_base* const loop = event_base_new();
  if (!loop) throw std::runtime_error("не удаётся запустить цикл сетевых событий");
  return loop;
}

}  // namespace

GatewayLink::GatewayLink(AddressSource addresses, GatewayCallbacks callbacks)
    : addresses_(std::move(addresses)),
      callbacks_(std::move(callbacks)),
      loop_(NewEventLoop(), &event_base_free),
      jobs_counter_(::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)),
      jobs_ready_(loop_.get(), jobs_counter_.Get(), [this] { RunJobs(); }),
      housekeeping_(loop_.get(), [this] { KeepHouse(); }),
      thread_([this] {
        KeepHouse();
        event_base_dispatch(loop_.get());
      }) {}

GatewayLink::~GatewayLink() {
  Post([this] { event_base_loopbreak(loop_.get()); });
}

void GatewayLink::AllowGatewayConnection(const GatewayKey& key, bool allowed) {
  Post([this, key, allowed] { PeerOf(key).Allow(allowed); });
}

void GatewayLink::GatewaySend(const GatewayKey& key, QByteArray bytes) {
  Post([this, key, bytes = std::move(bytes)] { PeerOf(key).Send(bytes); });
}

void GatewayLink::Post(std::function<void()> job) {
  const std::lock_guard lock(jobs_mutex_);
  jobs_.push_back(std::move(job));
  ::eventfd_write(jobs_counter_.Get(), 1);
}

void GatewayLink::RunJobs() {
  std::unique_lock lock(jobs_mutex_);
  eventfd_t count = 0;
  ::eventfd_read(jobs_counter_.Get(), &count);
  const std::vector<std::function<void()>> jobs = std::exchange(jobs_, {});
  lock.unlock();
  for (const auto& job : jobs) job();
}

void GatewayLink::KeepHouse() {
  const std::vector<LocalAddress> present = addresses_();
  std::erase_if(stations_, [&](const Station& station) { return std::ranges::count(present, station.local) == 0; });
  for (const LocalAddress& local : present) {
    const auto station = std::ranges::find(stations_, local, &Station::local);
    Equip(station != stations_.end() ? *station : stations_.emplace_back(Station{local, nullptr, nullptr}));
  }
  for (auto& [key, peer] : peers_) peer.DropIfHungUp();
  std::erase_if(peers_, [](const auto& entry) { return entry.second.MayBeForgotten(); });
  may_replace_ = true;
  housekeeping_.Start(kHousekeepingPeriod);
}

void GatewayLink::Equip(Station& station) {
  const in_addr address{station.local.address};
  // The listeners first: a gateway may answer the first question by connecting.
  if (!station.acceptor) {
    station.acceptor = GatewayAcceptor::Open(
        loop_.get(), address, kGatewayPort, [this](const GatewayKey& key, in_addr host, auto requests, auto stream) {
          if (GatewayPeer* const peer = Admit(key, host, host.s_addr))
            peer->TakeAccepted(host.s_addr, std::move(requests), std::move(stream));
        });
  }
  if (!station.discovery && station.local.is_first_of_adapter) {
    station.discovery =
        DiscoverySocket::Open(loop_.get(), address, {::inet_addr(kGatewayGroup), kGatewayPort},
                              [this](const DiscoveryReply& reply, in_addr host) {
                                if (GatewayPeer* const peer = Admit(reply.key, host, reply.endpoint.address))
                                  peer->NoteHeard(reply.endpoint);
                              });
  }
}

GatewayPeer* GatewayLink::Admit(const GatewayKey& key, in_addr host, in_addr_t address) {
  if (key.device_type != kSensorGatewayType || (!peers_.contains(key) && !MakeRoomFor(host))) return nullptr;
  GatewayPeer& peer = PeerOf(key);
  if (!peer.MayBeAt(address)) return nullptr;
  peer.SetHost(host);
  return &peer;
}

/// A datagram's sender can be forged, so a bound for each host is not enough. But a gateway answers every question, and
/// so is never the one heard longest ago while only one gives way in 2 s.
bool GatewayLink::MakeRoomFor(in_addr host) {
  std::vector<GatewayPeer*> forbidden;
  for (auto& [key, peer] : peers_) {
    if (!peer.IsAllowed()) forbidden.push_back(&peer);
  }
  const auto count = [&](in_addr_t of) {
    return std::ranges::count(forbidden, of, [](const GatewayPeer* peer) { return peer->Host().s_addr; });
  };
  if (count(host.s_addr) >= kMostForbiddenOfHost) return false;
  if (std::ssize(forbidden) < kMostForbiddenPeers) return true;
  if (!may_replace_) return false;
  const auto last_to_go = [&](const GatewayPeer* peer) {
    return std::tuple(peer->HasPair(), -count(peer->Host().s_addr), peer->LastSign());
  };
  GatewayPeer* const first_to_go = *std::ranges::min_element(forbidden, {}, last_to_go);
  if (first_to_go->HasPair() && count(first_to_go->Host().s_addr) == 1) return false;
  may_replace_ = false;
  first_to_go->Forget();
  std::erase_if(peers_, [&](const auto& entry) { return &entry.second == first_to_go; });
  return true;
}

GatewayPeer& GatewayLink::PeerOf(const GatewayKey& key) {
  return peers_.try_emplace(key, loop_.get(), key, callbacks_).first->second;
}

}  // namespace qelora::mbbridge
