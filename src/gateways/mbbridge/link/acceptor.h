#pragma once

#include <QByteArray>
#include <functional>
#include <list>
#include <memory>

#include "gateways/mbbridge/link/discovery.h"

namespace qelora::mbbridge {

/// Takes the pairs of connections that gateways open to one local address.
class GatewayAcceptor {
 public:
  using Paired =
      std::function<void(const GatewayKey&, platform::FileDescriptor requests, platform::FileDescriptor stream)>;

  /// Listens at the port and the next; null when it cannot.
  static std::unique_ptr<GatewayAcceptor> Open(event_base* loop, in_addr address, std::uint16_t port, Paired paired);

 private:
  /// A first connection that still lacks its hello or its second one.
  struct Pending {
    platform::FileDescriptor requests;
    platform::FileDescriptor stream;
    sockaddr_in peer = {};
    QByteArray hello;
    std::optional<GatewayKey> key;
    std::optional<LoopEvent> readable;
    std::optional<LoopEvent> expiry;
  };
  using Place = std::list<Pending>::iterator;

  GatewayAcceptor(event_base* loop, platform::FileDescriptor first, platform::FileDescriptor second, Paired paired);
  void AcceptFirst();
  void AcceptSecond();
  void ReadHello(Place pending);
  void HandOverIfWhole(Place pending);

  event_base* loop_;
  platform::FileDescriptor first_listener_;
  platform::FileDescriptor second_listener_;
  Paired paired_;
  LoopEvent first_ready_;
  LoopEvent second_ready_;
  std::list<Pending> pending_;
};

}  // namespace qelora::mbbridge
