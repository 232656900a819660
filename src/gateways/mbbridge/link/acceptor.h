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
  using Paired = std::function<void(const GatewayKey&, in_addr host, platform::FileDescriptor requests,
                                    platform::FileDescriptor stream)>;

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
  /// Empty when none waits, or when there are no more descriptors: then the listeners rest for a while.
  platform::FileDescriptor AcceptFrom(const platform::FileDescriptor& listener, sockaddr_in& peer);
  void AcceptFirst();
  /// Makes room for one more, at the expense of those from the same host.
  void MakeRoom(in_addr host);
  void AcceptSecond();
  void ReadHello(Place pending);
  void HandOverIfWhole(Place pending);

  event_base* loop_;
  platform::FileDescriptor first_listener_;
  platform::FileDescriptor second_listener_;
  Paired paired_;
  LoopEvent first_ready_;
  LoopEvent second_ready_;
  LoopEvent rest_;
  std::list<Pending> pending_;
};

}  // namespace qelora::mbbridge
