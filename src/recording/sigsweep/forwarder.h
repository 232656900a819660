#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <variant>

#include "recording/sigsweep/client.h"

namespace qelora::sigsweep {

/// A connection to the scanner of another computer, or the status that says why there is none.
using ScannerCall = std::variant<platform::TcpSocket, Status>;

/// Looks the host up, sends it an echo and connects to its scanner's port.
ScannerCall CallScanner(const QString& host, const std::stop_token& stop);

/// Passes a client's command to the scanner of another computer, and its reply back.
class Forwarder {
 public:
  using Caller = std::function<ScannerCall(const QString& host, const std::stop_token& stop)>;

  /// `closing` is stopped when the program ends.
  Forwarder(ServerEvents& events, std::stop_token closing, Caller call = CallScanner)
      : events_(events), closing_(std::move(closing)), call_(std::move(call)) {}
  /// Sends the status 0 to a scanner that has not answered yet.
  ~Forwarder();

  /// Sends the command, or tells the client why not. An earlier command that has no answer yet is given up.
  /// It is sent even if the client has left: one that expects no reply has no reason to stay.
  void ForwardCommand(const std::shared_ptr<Client>& client, const QString& host, const QString& command);

  /// Relays the reply that is due, if any. Some commands have none, so `interrupt` ends the wait for its first byte;
  /// the next call takes the wait up again.
  void AwaitReply(std::stop_token interrupt);

 private:
  struct Exchange {
    std::shared_ptr<Client> client;
    platform::TcpSocket scanner;
  };

  void Relay(const Exchange& exchange);
  std::optional<Block> Download(const Exchange& exchange, int length);

  ServerEvents& events_;
  const std::stop_token closing_;
  const Caller call_;
  std::optional<Exchange> pending_;
};

}  // namespace qelora::sigsweep
