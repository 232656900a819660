#pragma once

#include <memory>
#include <thread>

#include "recording/sigsweep/command_queue.h"
#include "recording/sigsweep/dispatcher.h"

namespace qelora::sigsweep {

/// The TCP server, for one client at a time.
///
/// Nothing but the time of their arrival keeps two commands apart, so one thread does nothing but receive. A second one
/// serves the commands in their order and is the only one to send.
class Server {
 public:
  /// A port that cannot be had is logged, and the server stays idle.
  Server(const QString& list_path, ServerEvents& events);
  /// Gives up the work in hand and sends the status 0 to the client.
  ~Server();

 private:
  void Listen(std::stop_token stop);
  void Accept();
  void Receive(std::span<char> buffer, std::stop_token stop);
  void Disconnect();
  void Serve();

  ServerEvents& events_;
  platform::TcpListener listener_;
  std::shared_ptr<Client> client_;
  CommandQueue commands_;
  std::stop_source closing_;
  Forwarder forwarder_;
  Dispatcher dispatcher_;
  std::jthread receiver_;
  std::jthread worker_;
};

}  // namespace qelora::sigsweep
