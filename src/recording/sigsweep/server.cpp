#include "recording/sigsweep/server.h"

#include <cerrno>

namespace qelora::sigsweep {
namespace {

constexpr int kBacklog = 5;

/// The ways in which a connection ends without anything being wrong here.
bool IsHangUp(int error) {
  return error == 0 || error == ECONNRESET || error == ETIMEDOUT || error == EPIPE || error == EHOSTUNREACH ||
         error == ENETUNREACH;
}

}  // namespace

Server::Server(const QString& list_path, ServerEvents& events)
    : events_(events),
      listener_(kScannerPort, kBacklog),
      forwarder_(events, closing_.get_token()),
      dispatcher_(list_path, forwarder_, events) {
  if (const int error = listener_.Error()) {
    const QString reason = error == EACCES       ? "нет прав (см. справку, F1)"
                           : error == EADDRINUSE ? "он занят другой программой"
                                                 : qt_error_string(error);
    events_.LogLine(QString("Не удалось открыть порт %1: %2").arg(kScannerPort).arg(reason));
    return;
  }
  receiver_ = std::jthread([this](std::stop_token stop) { Listen(stop); });
  worker_ = std::jthread([this] { Serve(); });
}

Server::~Server() {
  receiver_ = {};
  commands_.Close();
  if (client_) client_->Dismiss();
  closing_.request_stop();
  worker_ = {};
  if (client_) client_->SayFarewell();
}

void Server::Listen(std::stop_token stop) {
  const auto buffer = std::make_unique_for_overwrite<char[]>(kLongestCommandBytes);
  for (;;) {
    pollfd sockets[] = {{listener_.Descriptor(), POLLIN, 0},
                        {client_ ? client_->Socket().Descriptor() : -1, POLLIN, 0}};
    if (!platform::WaitForAny(sockets, platform::kNoDeadline, stop)) return;
    // The client first: one that hangs up and calls again at once must find its place free.
    if (sockets[1].revents || (client_ && client_->Socket().HasInput())) {
      Receive({buffer.get(), kLongestCommandBytes}, stop);
    } else {
      Accept();
    }
  }
}

void Server::Accept() {
  std::optional<platform::TcpSocket> socket = listener_.Accept();
  if (!socket || (client_ && client_->Socket().HasPeer())) return;
  if (client_) Disconnect();
  events_.LogLine("<<");
  events_.LogLine(
      QString("Входящее соединение IP %1:%2").arg(platform::ToString(socket->PeerAddress())).arg(socket->PeerPort()));
  client_ = std::make_shared<Client>(std::move(*socket), events_);
}

void Server::Receive(std::span<char> buffer, std::stop_token stop) {
  const auto [size, error] = client_->Socket().Receive(buffer, platform::kNoDeadline, stop);
  if (stop.stop_requested()) return;
  if (!IsHangUp(error)) emit events_.ReceiveFailed(error);
  if (size == 0 || !commands_.Push({client_, DecodeCommand(buffer.first(size))})) Disconnect();
}

void Server::Disconnect() {
  events_.LogLine("Соединение разорвано");
  events_.LogLine(">>");
  client_->Dismiss();
  client_->Socket().Shutdown();
  // Ends the wait for a forwarded reply; a full queue does that too.
  std::ignore = commands_.Push({std::exchange(client_, nullptr), {}});
}

void Server::Serve() {
  while (const std::optional<Command> command = commands_.Pop()) {
    try {
      if (!command->text.isEmpty()) dispatcher_.DispatchScannerCommand(command->client, command->text);
      forwarder_.AwaitReply(commands_.Attention());
    } catch (const std::bad_alloc&) {
      events_.LogLine("Недостаточно памяти для ответа");
      command->client->Send(Status::kNothing);
    }
  }
}

}  // namespace qelora::sigsweep
