#pragma once

#include <stop_token>

#include "platform/network.h"
#include "recording/sigsweep/protocol.h"
#include "recording/sigsweep/server_events.h"

namespace qelora::sigsweep {

/// The connection of one client. Only one thread at a time sends on it.
class Client {
 public:
  Client(platform::TcpSocket socket, ServerEvents& events) : socket_(std::move(socket)), events_(events) {}

  const platform::TcpSocket& Socket() const { return socket_; }

  /// Stopped once nobody waits for replies: work for this client can be given up, and nothing more is sent.
  std::stop_token Dismissed() const { return dismissed_.get_token(); }
  void Dismiss() { dismissed_.request_stop(); }

  void Send(Status status);
  void Send(const Block& block);

  /// The status 0 that tells a dismissed client of the program's end.
  void SayFarewell();

 private:
  platform::TcpSocket socket_;
  ServerEvents& events_;
  std::stop_source dismissed_;
};

}  // namespace qelora::sigsweep
