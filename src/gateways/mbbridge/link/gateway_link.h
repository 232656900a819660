#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "gateways/mbbridge/link/acceptor.h"
#include "gateways/mbbridge/link/adapters.h"
#include "gateways/mbbridge/link/gateway_peer.h"

namespace qelora::mbbridge {

/// Finds Ethernet gateways on every adapter and keeps the allowed ones connected, on a thread of its own. Its methods
/// may be called from any thread; they hand their work over and do not wait.
class GatewayLink {
 public:
  /// It is asked on the link's thread, every 2 s.
  using AddressSource = std::function<std::vector<LocalAddress>()>;

  /// Throws std::runtime_error when the system gives no event loop.
  GatewayLink(AddressSource addresses, GatewayCallbacks callbacks);
  ~GatewayLink();

  /// Both the connections that we open and those that the gateway does.
  void AllowGatewayConnection(const GatewayKey& key, bool allowed);
  /// Writes to the requests' line; nothing happens unless the gateway is connected.
  void GatewaySend(const GatewayKey& key, QByteArray bytes);

 private:
  /// What serves one local address. A part that could not be opened is tried again at each housekeeping.
  struct Station {
    LocalAddress local;
    std::unique_ptr<DiscoverySocket> discovery;
    std::unique_ptr<GatewayAcceptor> acceptor;
  };

  void Post(std::function<void()> job);
  void RunJobs();
  void KeepHouse();
  void Equip(Station& station);
  GatewayPeer& PeerOf(const GatewayKey& key);
  /// The gateway that this host says is at that address. Null when it cannot be, for a device of another type, and for
  /// a new one when there are too many that are not allowed.
  GatewayPeer* Admit(const GatewayKey& key, in_addr host, in_addr_t address);
  bool MakeRoomFor(in_addr host);

  const AddressSource addresses_;
  const GatewayCallbacks callbacks_;
  std::mutex jobs_mutex_;
  std::vector<std::function<void()>> jobs_;

  const std::unique_ptr<event_base, decltype(&event_base_free)> loop_;
  const platform::FileDescriptor jobs_counter_;
  LoopEvent jobs_ready_;
  LoopEvent housekeeping_;
  std::vector<Station> stations_;
  std::map<GatewayKey, GatewayPeer> peers_;
  bool may_replace_ = true;  ///< One that is not allowed, until the next housekeeping.
  std::jthread thread_;
};

}  // namespace qelora::mbbridge
