#pragma once

#include <event2/bufferevent.h>

#include <array>
#include <memory>

#include "gateways/mbbridge/link/gateway_report.h"

namespace qelora::mbbridge {

/// One gateway and its connections. While it is allowed and heard, or has connected by itself, it is kept connected.
class GatewayPeer {
 public:
  GatewayPeer(event_base* loop, GatewayKey key, const GatewayCallbacks& callbacks);

  /// Anybody can say that he is this gateway. So it stays at its address until it has been silent there for 30 s.
  bool MayBeAt(in_addr_t address) const;
  void NoteHeard(GatewayEndpoint endpoint);
  /// Closes the sockets when it has such a pair already.
  void TakeAccepted(in_addr_t address, platform::FileDescriptor requests, platform::FileDescriptor stream);
  /// Forbidding closes the connections of both kinds.
  void Allow(bool allowed);
  void Send(QByteArrayView bytes);
  /// Closes a pair from the gateway that is not in use and has lost its other end.
  void DropIfHungUp();

  /// As if it had been silent.
  void Forget();

  bool IsAllowed() const { return allowed_; }
  bool HasPair() const { return status_.has_accepted_pair; }
  std::chrono::steady_clock::time_point LastSign() const { return last_sign_; }
  /// Who last said that he is this gateway.
  in_addr Host() const { return host_; }
  void SetHost(in_addr host) { host_ = host; }
  bool MayBeForgotten() const { return status_.IsGone() && !allowed_; }

 private:
  struct FreeConnection {
    void operator()(bufferevent* connection) const { bufferevent_free(connection); }
  };
  using Connection = std::unique_ptr<bufferevent, FreeConnection>;
  /// By GatewayLine.
  using Pair = std::array<Connection, 2>;

  Connection MakeConnection(GatewayLine line, const platform::FileDescriptor& socket);
  void ApplyConnectionRule();
  void Dial(GatewayLine line);
  void Enter(GatewayState state);
  void Drop(Pair& pair);
  void OnEvent(bufferevent* connection, short what);
  void OnReadable(bufferevent* connection) const;
  Pair& PairInUse() { return status_.state == GatewayState::kAccepted ? accepted_ : outgoing_; }
  GatewayLine LineOf(const bufferevent* connection) const;
  void NoteSign(in_addr_t address);
  void Report() const { callbacks_.state(key_, status_); }

  event_base* const loop_;
  const GatewayKey key_;
  const GatewayCallbacks& callbacks_;
  GatewayStatus status_;
  bool allowed_ = false;
  GatewayEndpoint endpoint_;
  in_addr_t address_ = INADDR_ANY;
  std::chrono::steady_clock::time_point last_sign_;  ///< From there.
  in_addr host_ = {};
  LoopEvent liveness_;
  LoopEvent redial_pause_;
  Pair outgoing_;
  Pair accepted_;
};

}  // namespace qelora::mbbridge
