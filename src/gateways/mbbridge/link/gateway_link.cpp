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
  housekeeping_.Start(kHousekeepingPeriod);
}

void GatewayLink::Equip(Station& station) {
  const in_addr address{station.local.address};
  // The listeners first: a gateway may answer the first question by connecting.
  if (!station.acceptor) {
    station.acceptor = GatewayAcceptor::Open(loop_.get(), address, kGatewayPort,
                                             [this](const GatewayKey& key, in_addr host, auto requests, auto stream) {
                                               GatewayPeer* const peer = Admit(key, host);
                                               if (peer) peer->TakeAccepted(std::move(requests), std::move(stream));
                                             });
  }
  if (!station.discovery && station.local.is_first_of_adapter) {
    station.discovery = DiscoverySocket::Open(loop_.get(), address, {::inet_addr(kGatewayGroup), kGatewayPort},
                                              [this](const DiscoveryReply& reply, in_addr host) {
                                                if (GatewayPeer* const peer = Admit(reply.key, host))
                                                  peer->NoteHeard(reply.endpoint);
                                              });
  }
}

GatewayPeer* GatewayLink::Admit(const GatewayKey& key, in_addr host) {
  if (key.device_type != kSensorGatewayType) return nullptr;
  if (!peers_.contains(key)) {
    int forbidden = 0;
    int of_host = 0;
    for (const auto& [other, peer] : peers_) {
      if (peer.IsAllowed()) continue;
      ++forbidden;
      of_host += peer.Host().s_addr == host.s_addr;
    }
    if (forbidden >= kMostForbiddenPeers || of_host >= kMostForbiddenOfHost) return nullptr;
  }
  GatewayPeer& peer = PeerOf(key);
  peer.SetHost(host);
  return &peer;
}

GatewayPeer& GatewayLink::PeerOf(const GatewayKey& key) {
  return peers_.try_emplace(key, loop_.get(), key, callbacks_).first->second;
}

}  // namespace qelora::mbbridge
